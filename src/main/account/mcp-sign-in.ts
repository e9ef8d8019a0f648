import { messageOf } from '../../shared/errors.ts';
import { deviceCodeWarning } from '../../shared/texts/device-code.ts';
import type { Shell } from '../desktop/shell.ts';
import type { DeviceLoginStart } from './sign-in/device-login.ts';

const title = 'MCP 서버 로그인';

export type McpSignInDeps = {
  shell: Pick<Shell, 'messageBox' | 'openExternal'>;
  signIn(clientId: string, onCode: (start: DeviceLoginStart) => void, signal: AbortSignal): Promise<void>;
  signedIn(): void;
};

/** Signs in to an MCP server that wants a client of its own, in boxes of the system; one at a time. */
export class McpSignIn {
  private readonly deps: McpSignInDeps;
  private running: AbortController | null = null;

  constructor(deps: McpSignInDeps) {
    this.deps = deps;
  }

  async start(clientId: string): Promise<void> {
    this.stop();
    const mine = new AbortController();
    this.running = mine;
    const ended = new AbortController();
    try {
      await this.deps.signIn(clientId, start => void this.showCode(start, mine, ended.signal), mine.signal);
      this.deps.signedIn();
    } catch (error) {
      if (!mine.signal.aborted) this.tell(messageOf(error));
    } finally {
      if (this.running === mine) this.running = null;
      ended.abort();
    }
  }

  stop(): void {
    this.running?.abort();
    this.running = null;
  }

  private async showCode(
    start: DeviceLoginStart,
    attempt: AbortController,
    signal: AbortSignal,
  ): Promise<void> {
    const { shell } = this.deps;
    const { userCode, verificationUri, verificationUriComplete } = start;
    const { response } = await shell
      .messageBox({
        type: 'info',
        title,
        message: `브라우저에서 로그인하고 코드를 확인하세요: ${userCode}`,
        detail: `${verificationUri}\n\n${deviceCodeWarning}`,
        buttons: ['브라우저 열기', '취소'],
        defaultId: 0,
        cancelId: 1,
        signal,
      })
      // Without the box nobody could finish it.
      .catch(() => ({ response: 1 }));
    // It closes with the sign-in.
    if (this.running !== attempt) return;
    const address = verificationUriComplete ?? verificationUri;
    if (response !== 0) attempt.abort();
    else if (/^https?:\/\//i.test(address)) {
      shell.openExternal(address).catch(() => attempt.abort());
      // The page will ask for the code, which can be seen nowhere else.
      if (verificationUriComplete === null) await this.showCode(start, attempt, signal);
    }
  }

  private tell(message: string): void {
    this.deps.shell.messageBox({ type: 'error', title, message, buttons: ['닫기'] }).catch(() => {});
  }
}
