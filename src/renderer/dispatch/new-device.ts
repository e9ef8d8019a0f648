/*
 * Shows a warning with a device code and a button that trusts the device. The owner calls `show`
 * on every redraw with the device in question or with nothing, and the element is rebuilt only
 * when that changes. The button sends the trust call, then runs the owner's callback, then reports
 * success through the shared status.
 */
import type { NewDevice } from '../../shared/dispatch/records.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import type { ViewPage, WorkStatus } from './view.ts';

const compare =
  '그 장치가 내 것이면, 거기서 세션 창(Ctrl+Shift+D)에 보이는 장치 코드가 이것과 같은지 확인하세요.';

/** Asks about a device that the user has not said yes to yet; whoever asks goes on with `trusted`. */
export class NewDeviceQuestion {
  readonly element = makeElement('div', 'new-device');
  private readonly page: ViewPage;
  private readonly status: WorkStatus;
  private readonly trusted: () => Promise<void> | void;
  /**
   * The device and code now shown; empty while nothing is asked, so a first call without a device
   * changes nothing.
   */
  private asked = '';

  constructor(page: ViewPage, status: WorkStatus, trusted: () => Promise<void> | void) {
    this.page = page;
    this.status = status;
    this.trusted = trusted;
    this.element.role = 'alert';
    this.element.hidden = true;
  }

  /** Null asks nothing. */
  show(device: NewDevice | null | undefined): void {
    // The code is part of the comparison, so a new code for the same device id draws the question
    // again.
    const asked = device ? `${device.id} ${device.code}` : '';
    // Whoever is at the button stays there.
    if (asked === this.asked) return;
    this.asked = asked;
    this.element.hidden = !device;
    this.element.replaceChildren(...(device ? this.question(device) : []));
    this.element.scrollIntoView({ block: 'nearest' });
  }

  private question({ id, code, hasOtherKeys }: NewDevice): HTMLElement[] {
    const what = hasOtherKeys
      ? '이 장치의 키가 바뀌었습니다. 그 장치에 oru를 새로 설치한 것이 아니면 계속하지 마세요.'
      : '처음 보는 장치입니다.';
    const yes = makeButton('plain', '이 장치 믿기', () => {
      void this.status.work(async () => {
        // Sends the very code that was on display when this button was made. If the call fails,
        // neither the callback nor the success text below is reached.
        await this.page.ask({ call: 'trust', device: id, code });
        await this.trusted();
        this.status.say('이 장치를 믿습니다. 기다리던 그룹 요청이 있으면 이제 실행합니다.');
      });
    });
    yes.title = '이 장치의 세션에 보내고, 거기서 온 그룹 요청을 스스로 실행합니다';
    return [
      makeElement('strong', '', what),
      makeElement('p', 'muted', compare),
      makeElement('code', 'device-code', code),
      yes,
    ];
  }
}
