/*
 * Builds an area for the chat font and one for the terminal font, each with a family list, a
 * slider, a number field, a sample and a reset button. Within an area `choice` is the state that
 * the controls are drawn from. What the user does goes through `change`, which clamps the size,
 * redraws, applies the font and, except during a drag, saves it. What comes from `facts` goes
 * through `show`, which only redraws. The installed families are read at the first refresh and
 * reach the areas through `offer`; until then a list holds the system font and the chosen one.
 */
import {
  clampFontSize,
  type FontChoice,
  fontDefaults,
  fontSizes,
  type Preferences,
  uiPrefsDefaults,
} from '../../../shared/settings/preferences.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';
import { applyFont, type FontPlace, fontStack } from '../../fonts.ts';
import type { PagePreferences } from '../../preferences.ts';
import { makeSelect } from '../controls/select.ts';
import { restoredByEscape } from '../controls/setting-field.ts';
import type { PanelPage, SettingsPanel } from '../panel.ts';
import { type InstalledFonts, installedFontLists } from './installed-fonts.ts';

type FontTexts = { title: string; usual: string; note: string; sample: string };

export const fontPanelTexts: { [place in FontPlace]: FontTexts } = {
  chat: {
    title: '채팅',
    usual: '시스템 기본',
    note: '대화와 입력 칸에 씁니다. 도구 카드와 작은 글씨는 시스템 글꼴 그대로입니다.',
    sample: 'oru가 폴더에서 파일을 읽고 고칩니다.\nThe quick brown fox — 0123456789',
  },
  terminal: {
    title: '터미널',
    usual: '시스템 고정폭',
    note: '셸 탭과 에이전트 탭에 씁니다. 고정폭 글꼴만 고를 수 있습니다.',
    sample: 'PS C:\\code> Get-ChildItem   # 0O 1lI\noru-windows  README.md  한글',
  },
};

const reading = '설치된 글꼴을 읽는 중입니다…';
const unread = '설치된 글꼴 목록을 읽지 못했습니다. 시스템 글꼴과 저장된 글꼴만 고를 수 있습니다.';

export type FontsPage = Pick<PanelPage, 'facts'> & { preferences: Pick<PagePreferences, 'save'> };

/** The fonts of the conversation and of the terminals. Each change is seen at once in the whole window. */
export function fontsPanel(element: HTMLElement, { facts, preferences }: FontsPage): SettingsPanel {
  const areas = [
    fontArea('chat', chatFont => preferences.save({ chatFont })),
    fontArea('terminal', terminalFont => preferences.save({ terminalFont })),
  ];
  const status = makeElement('p', 'muted');
  // As a live region it has to stand in the page before its text changes, so it is added empty.
  status.role = 'status';
  element.append(...areas.map(({ group }) => group), status);
  facts.preferences.follow(known => {
    for (const area of areas) area.show(known ?? uiPrefsDefaults);
  });
  // Set before the wait, so that a second refresh during the reading does not start another one.
  // The sizes and families themselves need no refresh, as they follow `facts`.
  let asked = false;
  return {
    async refresh() {
      if (asked) return;
      asked = true;
      status.textContent = reading;
      const fonts = await installedFontLists();
      status.textContent = fonts ? '' : unread;
      for (const area of areas) area.offer(fonts);
    },
  };
}

function fontArea(place: FontPlace, save: (choice: FontChoice) => void) {
  const { title, usual, note, sample } = fontPanelTexts[place];
  const defaults = fontDefaults[place];
  let choice: FontChoice = { ...defaults };
  let fonts: InstalledFonts | null = null;

  const family = makeElement('div', 'font-family');
  const slider = makeElement('input');
  Object.assign(slider, { type: 'range', ...fontSizes, step: 1, ariaLabel: `${title} 글꼴 크기` });
  const number = makeElement('input');
  Object.assign(number, { type: 'number', ...fontSizes, step: 1, ariaLabel: `${title} 글꼴 크기(pt)` });
  const preview = makeElement('pre', 'font-sample', sample);
  const reset = makeButton('plain', '기본값으로', () => {
    // Focus leaves the button first, because the redraw disables it and a disabled button cannot
    // keep the focus. If the family changes too, `drawFamily` hands the focus on to the new list.
    family.querySelector('select')!.focus();
    change({ ...defaults });
  });

  const drawFamily = () => {
    // Null fonts, whether not read yet or not readable, count as an empty list here.
    const offered = (place === 'chat' ? fonts?.all : fonts?.fixed) ?? [];
    const options = [{ value: '', label: usual }, ...offered.map(name => ({ value: name, label: name }))];
    // A chosen family that is not on offer still needs an option, or the list could not show it.
    // It goes in second, right after the system font, and is marked as missing only once a list of
    // fonts is there to compare with.
    if (!options.some(({ value }) => value === choice.family)) {
      const missing = fonts ? `${choice.family} (없음)` : choice.family;
      options.splice(1, 0, { value: choice.family, label: missing });
    }
    const select = makeSelect(options, choice.family);
    select.ariaLabel = `${title} 글꼴`;
    select.addEventListener('change', () => change({ family: select.value }));
    // Has to be asked before the old list is taken out, since the focus is lost with it.
    const focused = family.contains(document.activeElement);
    family.replaceChildren(select);
    if (focused) select.focus();
  };
  const draw = () => {
    // The default value moves along with the value, so that Escape in the number field returns to
    // the size now in force and not to the one at the start.
    slider.value = number.value = number.defaultValue = String(choice.size);
    preview.style.fontFamily = fontStack(choice, place);
    preview.style.fontSize = `${choice.size}px`;
    reset.disabled = choice.family === defaults.family && choice.size === defaults.size;
    // The list is rebuilt only when it shows another family, or at the first draw, when there is
    // none. Moving the slider therefore leaves it alone.
    if (family.querySelector('select')?.value !== choice.family) drawFamily();
  };
  // Takes a part of the choice and leaves the rest: `{ size: 14 }` keeps the family. With `kept`
  // false the font is applied but not saved.
  const change = (part: Partial<FontChoice>, kept = true) => {
    choice = { ...choice, ...part };
    // The browser lets a number beyond min and max be typed, so the size is clamped before
    // anything draws, applies or saves it.
    choice.size = clampFontSize(choice.size);
    draw();
    applyFont(place, choice);
    if (kept) save(choice);
  };
  // While it is dragged the size is only tried.
  slider.addEventListener('input', () => change({ size: slider.valueAsNumber }, false));
  // Comes when the slider is let go, and saves the size that the drag arrived at.
  slider.addEventListener('change', () => change({ size: slider.valueAsNumber }));
  // The value is also empty for text that is no number. `valueAsNumber` would then be NaN, so the
  // size in force is drawn again instead.
  number.addEventListener('change', () =>
    number.value === '' ? draw() : change({ size: number.valueAsNumber }),
  );
  restoredByEscape(number);

  const group = makeElement('fieldset', 'font-area');
  const size = makeElement('div', 'line');
  size.append(slider, number, 'pt');
  const foot = makeElement('div', 'line');
  foot.append(makeElement('p', 'muted', note), reset);
  group.append(makeElement('legend', '', title), named('글꼴', family), named('크기', size), preview, foot);
  draw();
  return {
    group,
    show(known: Preferences) {
      choice = { ...known[`${place}Font`] };
      draw();
    },
    // Draws the list even though the family is the same, because its options and the mark for a
    // missing font depend on `fonts`.
    offer(found: InstalledFonts | null) {
      fonts = found;
      drawFamily();
    },
  };
}

function named(name: string, control: HTMLElement): HTMLElement {
  const row = makeElement('div', 'font-row');
  row.append(makeElement('span', '', name), control);
  return row;
}
