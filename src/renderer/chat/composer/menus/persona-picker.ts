/*
 * Runs a keyboard-driven popup for choosing a role, either as one flat list or as groups that open
 * into their roles. `open` stores the offer and `show` turns it into items that carry their own
 * action, so keys and rows run the same code. The stored offer doubles as the open state: `close`
 * clears it, and `show` and `draw` must not run after that. A choice reaches the callback only
 * when it differs from the current role.
 */
import { isComposing, makeElement, requireElement } from '../../../dom/elements.ts';
import { PopupList } from './popup-list.ts';

export type PersonaChoice = { name: string; category: string; description: string };
export type PersonaCategory = { id: string; label: string };
export type PersonaOffer = { name: string; choices: PersonaChoice[]; categories: PersonaCategory[] };

type Item = { label: string; description: string; current: boolean; choose(): void };

const helps = {
  all: '↑↓ 고르기 · Enter 적용 · Esc 닫기',
  categories: '↑↓ 분야 고르기 · Enter 또는 → 열기 · Esc 닫기',
  category: '↑↓ 고르기 · Enter 적용 · Esc 또는 ← 분야로',
};

/** Offers the roles a session can have, above the prompt box, whose keys it takes for as long as it is open. */
export class PersonaPicker {
  private readonly list: PopupList;
  private readonly pick: (name: string) => void;
  private offer: PersonaOffer | null = null;
  /** The group whose roles are listed; null for the groups, or for all roles when there are none. */
  private category: string | null = null;
  private items: Item[] = [];
  private selected = 0;

  constructor(pick: (name: string) => void) {
    const box = requireElement('prompt');
    this.pick = pick;
    this.list = new PopupList(requireElement('persona-menu'), box);
    box.addEventListener('blur', () => this.close());
    // A syllable that is being composed gets into the box all the same: whoever writes one means the box.
    box.addEventListener('input', () => this.close());
  }

  open(offer: PersonaOffer): void {
    this.offer = offer;
    this.show(null);
  }

  close(): void {
    this.offer = null;
    this.list.hide();
  }

  /** True for a key that was meant for it; nothing is typed meanwhile. */
  takesKey(event: KeyboardEvent): boolean {
    // With no offer the picker is closed and the key belongs to the caller.
    if (!this.offer) return false;
    if (isComposing(event)) return true;
    const { key, ctrlKey, altKey, metaKey } = event;
    // Shortcuts with these keys pass through, and the list stays open.
    if (ctrlKey || altKey || metaKey) return false;
    const count = this.items.length;
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      // Wraps at both ends. Of five items, ArrowUp on the first gives (0 + 4) % 5 = 4, the last;
      // adding count - 1 avoids a negative remainder.
      this.selected = (this.selected + (key === 'ArrowUp' ? count - 1 : 1)) % count;
      this.draw();
    } else if (key === 'Enter' || (key === 'ArrowRight' && this.hasGroups && this.category === null)) {
      this.items[this.selected]?.choose();
    } else if (this.category !== null && (key === 'ArrowLeft' || key === 'Escape')) {
      // Goes back one level and names the group just left, so that its row is selected again.
      this.show(null, this.category);
    } else if (key === 'Escape') this.close();
    return true;
  }

  /**
   * One role without a category is enough for the flat list, since no group would show it.
   */
  private get hasGroups(): boolean {
    const { categories, choices } = this.offer!;
    return categories.length > 0 && choices.every(({ category }) => category !== '');
  }

  private show(category: string | null, before?: string): void {
    const { name: current, choices, categories } = this.offer!;
    const listed = choices.filter(choice => category === null || choice.category === category);
    const roles = listed.map(({ name, description }) => ({
      label: name,
      description,
      current: name === current,
      choose: () => this.choose(name),
    }));
    const none = {
      label: 'none',
      description: '페르소나 없음 (해제)',
      current: current === '',
      // The callback gets 'off' for no role, while the offer marks that state with an empty name.
      choose: () => this.choose('off'),
    };
    const own = choices.find(({ name }) => name === current)?.category;
    const groups = categories.map(({ id, label }) => ({
      label,
      description: `${choices.filter(choice => choice.category === id).length}개`,
      current: id === own,
      choose: () => this.show(id),
    }));
    // Must be set before `draw`, which picks the help line by it.
    this.category = category;
    if (category !== null) this.items = roles;
    else this.items = [none, ...(this.hasGroups ? groups : roles)];
    // The row of "none" comes before the groups, hence the 1: the second group has index 1 and row
    // 2. An id that is not found gives 0, which falls through to the current item.
    const back = before === undefined ? -1 : 1 + categories.findIndex(({ id }) => id === before);
    // With no current item the search gives -1, which becomes the first row.
    this.selected = Math.max(0, back > 0 ? back : this.items.findIndex(item => item.current));
    this.draw();
  }

  private choose(name: string): void {
    // Read before `close` clears the offer. An empty name counts as 'off', so choosing "none"
    // without a role set reports nothing.
    const isCurrent = name === (this.offer!.name || 'off');
    this.close();
    if (!isCurrent) this.pick(name);
  }

  private draw(): void {
    const help = this.category !== null ? helps.category : this.hasGroups ? helps.categories : helps.all;
    this.list.show({
      name: '페르소나',
      selected: this.selected,
      notes: [help],
      rows: this.items.map(({ label, description, current, choose }) => ({
        content: [
          makeElement('span', 'name', `${current ? '* ' : ''}${label}`),
          makeElement('span', 'muted', description),
        ],
        choose,
      })),
    });
    // Runs after the rows are drawn, so it finds the new selection; 'nearest' scrolls only when
    // that row is out of view.
    requireElement('persona-menu')
      .querySelector('[aria-selected=true]')
      ?.scrollIntoView({ block: 'nearest' });
  }
}
