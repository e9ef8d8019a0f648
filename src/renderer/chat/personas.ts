import { showAlert } from '../dom/alert.ts';
import type { OutputHandlers } from '../outputs.ts';
import { PersonaPicker } from './composer/menus/persona-picker.ts';
import type { TellDevice } from './input/slash.ts';
import type { ChatBase } from './sessions.ts';

/** The role of the shown session. */
export class Personas {
  readonly outputs: OutputHandlers<'persona.view'>;
  readonly picker = new PersonaPicker(name => this.set(name));
  private readonly page: ChatBase;
  /** Phones that have changed the role in a session, and wait for the answer. */
  private readonly asked = new Map<string, TellDevice>();

  constructor(page: ChatBase) {
    this.page = page;
    this.outputs = {
      'persona.view': ({ sessionId, name, text, choices, categories = [] }) => {
        const tell = this.asked.get(sessionId);
        this.asked.delete(sessionId);
        // The phone hears it whatever the PC shows by now.
        tell?.(text);
        const { shown } = page.sessions;
        if (sessionId !== shown.sessionId) return;
        shown.persona = name;
        page.facts.persona.set(name);
        if (choices) this.picker.open({ name, choices, categories });
        else if (!tell) showAlert(text);
      },
    };
  }

  /** Null asks which roles there are. */
  set(name: string | null, tell?: TellDevice): void {
    const sessionId = this.page.sessions.openId;
    if (sessionId && tell) this.asked.set(sessionId, tell);
    if (sessionId) this.page.request({ type: 'persona.set', sessionId, name });
    else showAlert('페르소나: 대화를 시작한 뒤에 정할 수 있습니다 (첫 메시지를 보낸 다음 /persona <이름>)');
  }
}
