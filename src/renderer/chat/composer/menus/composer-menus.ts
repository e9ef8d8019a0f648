import type { PageOutput } from '../../../../shared/messages/engine-outputs.ts';
import { isValidRequest, type PageRequest } from '../../../../shared/messages/page-requests.ts';
import {
  completeSlashCommand,
  isSlashCommand,
  menuWindow,
  type SlashCommandName,
  slashCommandHelp,
} from '../../../../shared/prompt/commands.ts';
import { mentionTexts } from '../../../../shared/prompt/mentions.ts';
import { pushHistory } from '../../../../shared/prompt/prompt-history.ts';
import { isShellCommand } from '../../../../shared/prompt/shell-lines.ts';
import { isComposing, makeElement, requireElement } from '../../../dom/elements.ts';
import { showPath } from '../../../dom/paths.ts';
import type { ChatSessions } from '../../sessions.ts';
import type { Attachments, BoxKeeper } from '../attachments.ts';
import type { Composer } from '../composer.ts';
import { type PasteTokens, tokenAt } from '../paste-tokens.ts';
import type { AtPathMatcher } from './at-paths.ts';
import { FileList } from './file-list.ts';
import { HistoryWalker } from './history.ts';
import { findAtToken, insertAtPath } from './mentions.ts';
import { PopupList, type PopupRow } from './popup-list.ts';
import { hasRowBeyond } from './rows.ts';
import { SearchBar } from './search-bar.ts';

export type MenusPage = {
  request(request: PageRequest): void;
  sessions: ChatSessions;
  composer: Composer;
  pastes: PasteTokens;
  attachments: Attachments;
  drafts: Pick<BoxKeeper, 'place' | 'hasWaiting'>;
};

type Menu =
  | { kind: 'commands'; names: SlashCommandName[] }
  | { kind: 'files'; matcher: AtPathMatcher | null; paths: string[] };

const mostPaths = 8;
const commandHelp = '↑↓ 고르기 · Tab 넣기 · Enter 넣기/실행 · Esc 닫기';

const isPlain = ({ ctrlKey, altKey, metaKey, shiftKey }: KeyboardEvent) =>
  !ctrlKey && !altKey && !metaKey && !shiftKey;

/** What helps to write in the prompt box: commands and files to choose from, earlier prompts, folded pastes. */
export class ComposerMenus {
  private readonly page: MenusPage;
  private readonly box = requireElement<HTMLTextAreaElement>('prompt');
  private readonly list = new PopupList(requireElement('prompt-menu'), this.box);
  private readonly files: FileList;
  private readonly walker: HistoryWalker;
  private readonly search: SearchBar;
  private history: string[] = [];
  private menu: Menu | null = null;
  private selected = 0;
  /** For this text no menu opens by itself: it was closed, or the text was not typed. */
  private quietFor: string | null = null;

  constructor(page: MenusPage) {
    this.page = page;
    this.walker = new HistoryWalker(entry => page.pastes.fold(page.attachments.unmarked(entry)));
    this.files = new FileList(page.request);
    this.search = new SearchBar({
      history: () => this.history,
      written: () => this.box.value,
      done: text => {
        const { value } = this.box;
        if (text === value) {
          // The search has led nowhere: what was being written goes on at its caret.
          this.quietFor = text;
          this.box.focus();
          return;
        }
        this.putIn(this.history.includes(text) ? this.walker.jump(this.history, text, value) : text);
      },
    });
    const { box } = this;
    box.addEventListener('input', () => {
      this.selected = 0;
      this.refresh();
    });
    for (const event of ['click', 'focus'] as const) box.addEventListener(event, () => this.refresh());
    box.addEventListener('keyup', ({ key }) => {
      if (/^(Arrow(Left|Right)|Home|End)$/.test(key)) this.refresh();
    });
    box.addEventListener('blur', () => this.close());
  }

  /** The prompts of earlier days. */
  takeHistory({ entries }: PageOutput<'history.entries'>): void {
    this.history = entries;
  }

  async takePaths(output: PageOutput<'mentions.paths'>): Promise<void> {
    if ((await this.files.take(output)) && document.activeElement === this.box) this.refresh();
  }

  engineStopped(): void {
    this.files.forgetWaiting();
  }

  /** Keeps a prompt for later days. */
  record(text: string): void {
    const request = { type: 'history.add', text } as const;
    if (isValidRequest(request) && pushHistory(this.history, text)) this.page.request(request);
  }

  /** What was in the box has gone out, or has made room for another text. */
  changed(): void {
    this.walker.reset();
    this.quietFor = this.box.value;
    this.refresh();
  }

  /** What the user is writing, also while he looks through earlier prompts. */
  get written(): string {
    return this.walker.own(this.box.value);
  }

  /** The draft in whose place a text of the box stands, unless it is the same. */
  behind(text: string): string {
    const { draft } = this.walker;
    const [written, sent] = [draft, text].map(part => this.page.pastes.expand(part).trim());
    return written === sent ? '' : draft;
  }

  /** True for a key that was meant for one of the menus, or for a mark as a whole. */
  takesKey(event: KeyboardEvent, isHeld: boolean): boolean {
    if (isComposing(event)) return false;
    // The message that is on its way is not changed.
    if (this.box.readOnly) return SearchBar.opens(event);
    if (SearchBar.opens(event)) {
      this.close();
      this.search.open();
      return true;
    }
    if (this.menu && this.menuTakes(this.menu, event)) return true;
    const { key, altKey, metaKey, shiftKey } = event;
    // With Ctrl a word goes: the last one of a mark would leave a text that stands for nothing.
    if ((key === 'Backspace' || key === 'Delete') && !altKey && !metaKey && !shiftKey)
      return this.deletesToken(key === 'Backspace');
    const isArrow = key === 'ArrowUp' || key === 'ArrowDown';
    return isPlain(event) && isArrow && this.walks(key === 'ArrowUp', isHeld);
  }

  private menuTakes(menu: Menu, event: KeyboardEvent): boolean {
    const { key } = event;
    if (key === 'Escape') {
      this.quietFor = this.box.value;
      this.refresh();
      return true;
    }
    const count = menu.kind === 'commands' ? menu.names.length : menu.paths.length;
    if (count === 0 || !isPlain(event)) return false;
    if (key === 'ArrowUp' || key === 'ArrowDown') {
      this.selected = (this.selected + (key === 'ArrowUp' ? count - 1 : 1)) % count;
      this.draw(menu);
      return true;
    }
    const isWhole = menu.kind === 'commands' && isSlashCommand(this.box.value);
    if (key !== 'Tab' && (key !== 'Enter' || isWhole)) return false;
    if (menu.kind === 'commands') this.chooseCommand(menu.names[this.selected]!);
    else this.choosePath(menu.paths[this.selected]!);
    return true;
  }

  private deletesToken(backward: boolean): boolean {
    const { value, selectionStart, selectionEnd } = this.box;
    if (selectionStart !== selectionEnd) return false;
    const { pastes, attachments, composer } = this.page;
    const isToken = (token: string) => pastes.has(token) || attachments.isMark(token);
    const found = tokenAt(value, selectionStart, backward, isToken);
    if (!found) return false;
    composer.replace(value.slice(found.start, found.end), '', found.start);
    return true;
  }

  private walks(up: boolean, isHeld: boolean): boolean {
    const { value, selectionStart } = this.box;
    // There ArrowUp brings back the prompts that wait.
    if (up && value === '' && this.page.drafts.hasWaiting) return false;
    // Within the text the arrows go from row to row.
    if (hasRowBeyond(this.box, up)) {
      // An earlier prompt that was only found on the way is passed with one press, however long it is.
      if (!up || selectionStart < value.length || !this.walker.shows(value)) return false;
      this.box.setSelectionRange(0, 0);
      return true;
    }
    if (!this.walker.shows(value)) {
      // After a click in the conversation the user reads there: an old command must not take the place of his draft.
      if (this.page.composer.readsOn(up ? 'ArrowUp' : 'ArrowDown')) return true;
      // Held down to get to the first row of a draft, the key stops there.
      if (up && isHeld && value !== '') return true;
    }
    const text = up ? this.walker.up(this.history, value) : this.walker.down(this.history, value);
    if (text === null) return false;
    this.putIn(text);
    return true;
  }

  /** A text that nobody typed opens no menu. */
  private putIn(text: string): void {
    this.quietFor = text;
    this.page.composer.fill(text);
    this.page.attachments.draw();
    this.box.focus();
    this.refresh();
  }

  private chooseCommand(name: SlashCommandName): void {
    this.choose(this.box.value, `/${name} `, 0);
  }

  private choosePath(path: string): void {
    const { value, selectionStart } = this.box;
    const token = findAtToken(value, selectionStart);
    const changed = insertAtPath(value, selectionStart, path);
    if (!token || !changed) return;
    const { start, end } = token;
    this.choose(value.slice(start, end), changed.text.slice(start, changed.caret), start);
  }

  /** Takes a choice in the place of what was typed for it, which comes back with Ctrl+Z. */
  private choose(typed: string, chosen: string, at: number): void {
    const caret = at + chosen.length;
    this.page.composer.replace(typed, chosen, at);
    this.box.setSelectionRange(caret, caret);
    this.quietFor = this.box.value;
    this.refresh();
  }

  private refresh(): void {
    if (this.quietFor !== this.box.value) this.quietFor = null;
    const isWritten = document.activeElement === this.box && !this.box.readOnly;
    this.menu = isWritten && this.quietFor === null ? this.menuFor() : null;
    if (!this.menu) {
      this.list.hide();
      return;
    }
    const count = this.menu.kind === 'commands' ? this.menu.names.length : this.menu.paths.length;
    if (this.selected >= count) this.selected = 0;
    this.draw(this.menu);
  }

  private close(): void {
    this.menu = null;
    this.list.hide();
  }

  private menuFor(): Menu | null {
    const { value, selectionStart, selectionEnd } = this.box;
    const names = completeSlashCommand(value);
    if (names.length > 0) return { kind: 'commands', names };
    const folder = this.page.drafts.place?.folder;
    const written = value.trimStart();
    if (!folder || selectionStart !== selectionEnd || written.startsWith('/') || isShellCommand(written)) {
      return null;
    }
    const token = findAtToken(value, selectionStart);
    if (!token) return null;
    const matcher = this.files.of(folder);
    return { kind: 'files', matcher, paths: matcher?.match(token.query, mostPaths) ?? [] };
  }

  private draw(menu: Menu): void {
    if (menu.kind === 'commands') {
      const [first, end] = menuWindow(menu.names.length, this.selected);
      const rows = menu.names.slice(first, end).map(name => this.commandRow(name));
      this.list.show({ name: '명령', rows, selected: this.selected - first, notes: [commandHelp] });
      return;
    }
    const { matcher, paths } = menu;
    const partial = matcher?.partial ? [mentionTexts.partial] : [];
    const note = !matcher ? mentionTexts.loading : paths.length === 0 ? mentionTexts.none : mentionTexts.help;
    const rows = paths.map(path => this.pathRow(path));
    this.list.show({ name: '@ 파일 목록', rows, selected: this.selected, notes: [note, ...partial] });
  }

  private commandRow(name: SlashCommandName): PopupRow {
    return {
      content: [makeElement('span', '', `/${name}`), makeElement('small', '', slashCommandHelp[name])],
      choose: () => this.chooseCommand(name),
    };
  }

  private pathRow(path: string): PopupRow {
    const shown = makeElement('span', 'path');
    showPath(shown, `${path.endsWith('/') ? '▸' : '·'} @${path}`);
    return { content: [shown], title: path, choose: () => this.choosePath(path) };
  }
}
