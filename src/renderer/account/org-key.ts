import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { makeElement } from '../dom/elements.ts';
import { askFirst } from '../dom/question.ts';

const keyRemoval = '빌드 기본 조직 로그인으로 돌아갑니다. 지금 조직 계정으로 로그인했으면 로그아웃합니다.';

/** What can be done with the organisation's key file, in the settings and before anybody has signed in. */
export class OrgKeyActions {
  private readonly api: Pick<DesktopApi['account'], 'importOrgKey' | 'removeOrgKey'>;
  /** Always the same, as all around it may be drawn anew while the user looks for a file, or reads why it failed. */
  readonly error = makeElement('p', 'error-line');

  constructor(api: Pick<DesktopApi['account'], 'importOrgKey' | 'removeOrgKey'>) {
    this.api = api;
    this.forget();
  }

  async bring(): Promise<void> {
    this.forget();
    this.tell('조직 키 파일을 가져오지 못했습니다', await this.api.importOrgKey());
  }

  remove(): void {
    const question = {
      id: 'org-key-dialog',
      title: '조직 키 파일을 지울까요?',
      body: [makeElement('p', '', keyRemoval)],
      button: '지우기',
    };
    askFirst(question, async () => {
      this.forget();
      this.tell('조직 키 파일을 지우지 못했습니다', await this.api.removeOrgKey());
    });
  }

  private tell(what: string, problem: string | null): void {
    this.error.hidden = problem === null;
    this.error.textContent = `${what}: ${problem}`;
  }

  /** What was told of an earlier file. */
  forget(): void {
    this.error.hidden = true;
  }
}
