/*
 * Builds the section that tells the application's version, build, privacy notice and licences. The
 * value cells are created once and refilled by one draw function whenever the application facts or
 * the account change. The licence text is fetched separately, and only when its fold is first
 * used.
 */
import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { lineOf } from '../dom/fact-list.ts';
import { logoMark } from '../dom/logo.ts';
import type { PanelPage } from './panel.ts';

/** What this application is: its version, and what it is built from. */
export function aboutSection({ oru, facts }: PanelPage): HTMLElement {
  const brand = makeElement('div', 'portrait');
  brand.append(
    logoMark(48, 'oru-mark', true),
    makeElement('strong', '', 'oru for Windows'),
    makeElement('span', 'muted', '폴더에서 일하는 코딩 도우미'),
  );
  const version = makeElement('dd');
  const build = makeElement('dd');
  const privacy = makeElement('dd');
  const list = makeElement('dl', 'facts');
  const names = [
    [catalogText('common.about.version'), version],
    ['빌드', build],
    [catalogText('common.about.privacy'), privacy],
  ] as const;
  for (const [name, value] of names) list.append(makeElement('dt', '', name), value);

  const draw = () => {
    const app = facts.app.value;
    // As long as the application facts are missing, the falsy value leaves the cell empty.
    version.textContent = app && `${app.versionLine} (${app.arch})`;
    // An empty build is shown as a dash, which tells it apart from facts that have not come yet.
    build.textContent = app && (app.build || '—');
    // Any other account, or none, gets the personal notice. Without an address for the chosen
    // kind, a text stands in place of the link.
    const ofOrganization = facts.account.value?.serverId === 'organization';
    const address = app?.privacy[ofOrganization ? 'organization' : 'personal'];
    privacy.replaceChildren(address ? linkTo(address) : catalogText('common.settings.about.privacyPending'));
  };
  facts.app.follow(draw);
  // The account is followed too, because switching it can change which privacy notice applies.
  facts.account.follow(draw);

  const section = makeElement('section');
  const heading = makeElement('h3', '', catalogText('common.about.title'));
  section.append(heading, brand, list, licences(oru));
  return section;
}

function linkTo(address: string) {
  const link = makeElement('a', '', catalogText('desktop.win.settings.about.privacyOpen'));
  link.href = address;
  link.target = '_blank';
  link.rel = 'noreferrer';
  return link;
}

function licences(oru: DesktopApi) {
  const fold = makeElement('details', 'fold');
  const text = makeElement('pre', 'report');
  const web = makeButton('plain', 'Chromium 라이선스 열기', () => void oru.openWebLicenses());
  fold.append(makeElement('summary', '', catalogText('common.about.licenses')), text, lineOf([web]));
  // The fold starts closed, so its first toggle is the opening. With once, closing and opening it
  // again keeps the loaded text and asks for nothing.
  fold.addEventListener(
    'toggle',
    async () => {
      text.textContent = await oru.notices();
    },
    { once: true },
  );
  return fold;
}
