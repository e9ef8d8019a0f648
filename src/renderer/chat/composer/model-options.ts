/*
 * Turns the offered models into the options of a select, under group headings when they are of
 * more than one kind. Grouping works on plain items first, and the elements are built from those
 * afterwards.
 */
import type { ModelGroup, OfferedModel } from '../../../shared/messages/views.ts';
import { makeElement } from '../../dom/elements.ts';

const groupTitles: [ModelGroup, string][] = [
  ['login', 'oru 모델'],
  ['own', '내 provider 모델'],
  ['claude', 'claude CLI'],
  ['copilot', 'Copilot CLI'],
  ['codex', 'Codex CLI'],
  ['other', '그 밖'],
];

type Item = { id: string; text: string; tip: string };
export type OptionGroup = { title: string | null; items: Item[] };

/** The models by their kind; without titles while there is only one kind. */
export function modelOptionGroups(models: OfferedModel[]): OptionGroup[] {
  // The order of the title table decides the order of the groups; kinds without a model drop out.
  const groups = groupTitles
    .map(([group, title]) => ({
      title,
      items: models.filter(model => model.group === group).map(optionItem),
    }))
    .filter(({ items }) => items.length > 0);
  if (groups.length > 1) return groups;
  // A single kind becomes one untitled group, and no models give an empty array.
  return models.length > 0 ? [{ title: null, items: models.map(optionItem) }] : [];
}

function optionItem({ id, label, note }: OfferedModel): Item {
  // A blank label falls back to the id. Label "Fast" with note " new " and id "m1" shows "Fast"
  // with the tip "new · m1".
  if (!label?.trim()) return { id, text: id, tip: id };
  return { id, text: label, tip: note?.trim() ? `${note.trim()} · ${id}` : id };
}

export function modelSelectOptions(models: OfferedModel[]): HTMLElement[] {
  return modelOptionGroups(models).flatMap(({ title, items }) => {
    const options = items.map(({ id, text, tip }) => modelOption(id, text, tip));
    if (title === null) return options;
    const group = makeElement('optgroup');
    group.label = title;
    group.append(...options);
    return [group];
  });
}

export function modelOption(id: string, text = id, tip = id): HTMLOptionElement {
  const option = makeElement('option', '', text);
  option.value = id;
  option.title = tip;
  return option;
}
