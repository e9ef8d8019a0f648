import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { OfferedModel } from '../../shared/messages/views.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';

type ModelRows = PageOutput<'models.rows'>;

export const modelGoneText = (before: string, now: string) =>
  `모델 목록이 바뀌었습니다: 이제 없는 ${before} 대신 ${now} 모델을 씁니다.`;

export const renamedText = (before: string, now: string) =>
  `모델 목록이 바뀌었습니다: 이 세션의 ${before} 모델은 이제 ${now}(이)라는 이름입니다.`;

const accounts = new Map([
  ['login', '로그인한 계정'],
  ['personal', '개인 계정'],
  ['organization', '조직 계정'],
]);

export const movedText = (model: string, service: string) =>
  `모델 목록이 바뀌었습니다: ${model}은(는) 이제 ${accounts.get(service) ?? service}의 모델입니다.`;

/** The models the engine offers, as it last told them. */
export class OfferedModels {
  private byId = new Map<string, OfferedModel>();
  private usual = '';
  private shownErrors = '';
  private unreadableTold = false;
  /** The engine has told its list. */
  known = false;

  get available(): boolean {
    return this.byId.size > 0;
  }

  get ids(): string[] {
    return [...this.byId.keys()];
  }

  find(id: string): OfferedModel | undefined {
    return this.byId.get(id);
  }

  /** A service as it is called now: once, both accounts had one name. */
  serviceNamed(stored: string | null): string | null {
    if (stored !== 'login') return stored;
    return [...this.byId.values()].find(({ group }) => group === 'login')?.service ?? stored;
  }

  take({ models, defaultModel }: ModelRows): void {
    this.known = true;
    this.byId = new Map(models.map(model => [model.id, model]));
    this.usual = defaultModel && this.byId.has(defaultModel) ? defaultModel : '';
  }

  /** The model to go on with for whoever had `current`. */
  after(current: string): string {
    return this.byId.has(current) ? current : this.usual;
  }

  /** What is wrong with the settings: each set of errors once, an unreadable file once for all. */
  newErrors({ errors, settingsUnreadable }: ModelRows): string[] {
    const texts: string[] = [];
    if (settingsUnreadable && !this.unreadableTold) {
      this.unreadableTold = true;
      texts.push(catalogText('desktop.win.settings.unreadable', { file: settingsUnreadable }));
    }
    const joined = errors.join('\n');
    if (joined !== this.shownErrors) texts.push(...errors.map(error => `설정 오류: ${error}`));
    this.shownErrors = joined;
    return texts;
  }
}
