/*
 * Works out which labels the workflow needs and how they compare with those on GitLab. The wanted
 * list comes from the registered agents and the pack's taxonomy, and is matched with the existing
 * labels by name, ignoring case. The same comparison serves the plan before labels are made and
 * the check for missing ones afterwards.
 */
import { compareCodePoints } from '../../../../shared/text/code-points.ts';
import { JsonObject } from '../../checks/json/value.ts';
import type { GitLabLabel } from '../../gitlab/records.ts';
import { agentLabel } from '../../gitlab/references.ts';

/**
 * `color` has to be in lower case, because the comparison lowers only GitLab's side.
 */
export type DesiredLabel = { name: string; color: string; description: string };

/** One label for each entry of these lists of the pack's taxonomy. */
const families = [
  { list: 'issue_types', prefix: 'type', color: '#1f75cb' },
  { list: 'components', prefix: 'component', color: '#6699cc' },
  { list: 'quality_attributes', prefix: 'quality', color: '#a8d695' },
  { list: 'priorities', prefix: 'priority', color: '#e99695' },
  { list: 'severities', prefix: 'severity', color: '#f9a825' },
  { list: 'risk_levels', prefix: 'risk', color: '#d9534f' },
] as const;

/** Every label that the workflow uses in a project with these agents. Fails when the taxonomy is incomplete. */
export function desiredLabels(taxonomy: JsonObject, agentIds: Iterable<string>): DesiredLabel[] {
  // Agents are sorted, so the order of the rows does not depend on the order in the record. The
  // other labels follow in the order of `families` and of the taxonomy's lists.
  const labels = [
    ...[...agentIds]
      .sort(compareCodePoints)
      .map(id => ({ name: agentLabel(id), color: '#5843ad', description: `agent: ${id}` })),
    { name: 'validation:passed', color: '#2da160', description: 'validation: passed' },
    ...families.flatMap(({ list, prefix, color }) =>
      idsOf(taxonomy, list).map(id => ({
        name: `${prefix}::${id}`,
        color,
        description: `${prefix}: ${id}`,
      })),
    ),
  ];
  const names = new Set<string>();
  for (const { name } of labels) {
    // Names that differ only in case would both be matched with the same GitLab label, so
    // "type::Bug" beside "type::bug" is refused like a plain duplicate.
    if (names.has(name.toLowerCase())) throw new Error(`라벨 이름이 겹친다: ${name}`);
    names.add(name.toLowerCase());
  }
  return labels;
}

function idsOf(taxonomy: JsonObject, list: string): string[] {
  const entries = taxonomy.value(list);
  // An empty list is an error too; otherwise a whole family of labels would be left out without a
  // word.
  if (!Array.isArray(entries) || entries.length === 0) {
    throw new Error(`분류학 ${list} 목록이 없거나 비어 있다`);
  }
  return entries.map(entry => {
    // An entry is either the ID itself or an object that holds it under `id`.
    const id = entry instanceof JsonObject ? entry.value('id') : entry;
    if (typeof id !== 'string') throw new Error(`분류학 ${list}에 id가 없는 항목이 있다`);
    return id;
  });
}

/**
 * `have` is null exactly when the state is create, and `detail` is empty unless it is differs.
 */
export type LabelComparison = {
  label: DesiredLabel;
  state: 'create' | 'exists' | 'differs';
  have: GitLabLabel | null;
  /** How the label that is there differs. */
  detail: string;
};

export function compareLabels(
  desired: readonly DesiredLabel[],
  existing: readonly GitLabLabel[],
): LabelComparison[] {
  // If two existing names differ only in case, the later one in the list is the one compared.
  const byName = new Map(existing.map(label => [label.name.toLowerCase(), label]));
  return desired.map(label => {
    const have = byName.get(label.name.toLowerCase());
    if (!have) return { label, state: 'create', have: null, detail: '' };
    // Spaces around GitLab's description do not count as a difference.
    const description = have.description.trim();
    const detail = [
      have.name !== label.name && `이름 ${JSON.stringify(have.name)}`,
      have.color.toLowerCase() !== label.color && `색 ${have.color}`,
      description !== label.description && `설명 ${JSON.stringify(description)}`,
    ]
      .filter(Boolean)
      .join(', ');
    // "Type::bug" found for "type::bug" differs by its name and is not made again, even if colour
    // and description agree.
    return { label, state: detail === '' ? 'exists' : 'differs', have, detail };
  });
}

/**
 * Labels that merely differ are not listed, as they are there under the wanted name.
 */
export const missingLabels = (desired: readonly DesiredLabel[], existing: readonly GitLabLabel[]): string[] =>
  compareLabels(desired, existing)
    .filter(({ state }) => state === 'create')
    .map(({ label }) => label.name);
