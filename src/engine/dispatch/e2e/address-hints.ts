/*
 * Builds the Korean text that tells a model why its address was not met and which addresses it
 * could use instead. addressHints collects the names of the other sessions, has fieldHint compare
 * the given address with them, and joins the correction with the lists that listOf shortens.
 * Nothing is kept between calls.
 */
import type { PlainRecord } from '../../../shared/checks.ts';
import { textIn } from '../../../shared/loose-json.ts';
import { plainName } from '../../../shared/text/names.ts';

const mostNames = 12;
const placeholder = '<이름>';
const quoted = (value: unknown) => JSON.stringify(value);

/** For a model whose message has reached nobody: what is wrong with its address, and which ones there are. */
export function addressHints(sessions: readonly PlainRecord[], address: PlainRecord): string {
  // A session without a self field still counts as another one; only true itself leaves it out.
  const others = sessions.filter(({ self }) => self !== true);
  const nameIn = (session: PlainRecord, field: string) => plainName(textIn(session, field));
  // Sorting makes the first name, which fieldHint offers as its example, independent of the order
  // of sessions.
  const names = (field: string) =>
    [...new Set(others.map(session => nameIn(session, field)))].filter(name => name !== '').sort();
  const known = { agent: names('agent'), workspace: names('workspace') };
  // Such as those of a folder with a Korean name.
  const nameless = others.filter(each => !nameIn(each, 'agent') && !nameIn(each, 'workspace')).length;
  const hint = fieldHint(sessions, address, known);
  const start = hint === '' ? '' : ` — ${hint}`;
  // No workgroups are collected here, so for these kinds the answer is the correction alone, or an
  // empty text.
  if (address.kind === 'workgroup' || address.kind === 'workgroup_member') return start;
  const lists = Object.entries(known)
    .filter(([, list]) => list.length > 0)
    .map(([kind, list]) => `${kind} ${listOf(list)}`);
  if (nameless > 0)
    lists.push(`이름 없는 세션 ${nameless}개(dispatch_sessions의 client_kind와 session_id로)`);
  return lists.length === 0
    ? `${start} — 지금 다른 활성 세션이 없다: 보낸 것은 저장되지 않았으니 상대 세션이 켜진 뒤 다시 보낸다`
    : `${start} — 지금 받을 수 있는 주소: ${lists.join('; ')}`;
}

function listOf(names: string[]): string {
  // With 14 names, 12 are shown and the rest are told as 2 more; with exactly 12, nothing is
  // added.
  const more = names.length - mostNames;
  const shown = names.slice(0, mostNames).map(quoted).join(', ');
  return more > 0 ? `${shown} 외 ${more}개(dispatch_sessions)` : shown;
}

function fieldHint(
  sessions: readonly PlainRecord[],
  address: PlainRecord,
  known: { agent: string[]; workspace: string[] },
): string {
  const given = (field: string) => textIn(address, field).trim();
  const first = (...names: string[]) => names.find(name => name !== '') ?? placeholder;
  const { kind } = address;
  if (kind === 'agent' || kind === 'workspace') {
    const other = kind === 'agent' ? 'workspace' : 'agent';
    const name = given(kind);
    if (name === '') {
      const fallbacks = kind === 'agent' ? ['workspace', 'name', 'alias'] : ['agent', 'name'];
      // An address {"kind":"agent","name":"kim"} gives "kim"; with no usable field, the first
      // known agent is taken, and without one the placeholder.
      const meant = first(...fallbacks.map(given), known[kind][0] ?? '');
      return `kind "${kind}"는 이름을 "${kind}" 필드에 둔다: {"kind":"${kind}","${kind}":${quoted(meant)}}`;
    }
    // Speaks up only if the name is known under the other kind alone. A name known under both, or
    // under neither, proves no mix-up.
    if (!known[other].includes(name) || known[kind].includes(name)) return '';
    return `${quoted(name)}는 ${kind}가 아니라 ${other}다: {"kind":"${other}","${other}":${quoted(name)}}`;
  }
  if (kind === 'session' && (given('client_kind') === '' || given('session_id') === '')) {
    const id = given('session_id');
    // Looks through the caller's own session as well. An empty id must match nothing, or a session
    // with an empty id would lend its client_kind.
    const session = sessions.find(each => id !== '' && each.session_id === id && textIn(each, 'client_kind'));
    const client = session ? textIn(session, 'client_kind') : '<client_kind>';
    return `kind "session"은 client_kind와 session_id를 함께 쓴다: {"kind":"session","client_kind":${quoted(client)},"session_id":${quoted(first(id))}}`;
  }
  if (kind === 'workgroup_member' && given('workgroup_id') === '') {
    return `kind "workgroup_member"는 workgroup_id와 alias를 함께 쓴다: {"kind":"workgroup_member","workgroup_id":"<workgroup_id>","alias":${quoted(first(given('alias')))}}`;
  }
  return '';
}
