/*
 * Builds the dialog view in which a session joins others in a workgroup, leaves one or sends to
 * it. What the service answered and what the user picked live in variables of one closure, and
 * rendering draws the controls from them. Picks change a variable and render at once; loading,
 * leaving, sending and binding go through the status, which runs one at a time and renders before
 * and after. After leaving or binding, the lists are loaded again, and picks that no longer exist
 * are dropped.
 */
import type {
  DispatchSession,
  LabelledWorkgroup,
  SendReceipt,
  WorkgroupsView,
} from '../../shared/dispatch/records.ts';
import { noPersonaText, workgroupTexts } from '../../shared/dispatch/workgroups.ts';
import { closeButton } from '../dom/dialog.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { NewDeviceQuestion } from './new-device.ts';
import { PickList, type PickRow } from './pick-list.ts';
import { uniqueSessionLabels } from './texts.ts';
import {
  type DispatchView,
  headingWith,
  keyOf,
  messageBox,
  reloadButton,
  type ViewPage,
  ViewStatus,
} from './view.ts';

/**
 * This session is not counted: it is never among the candidates.
 */
const mostMembers = 15;

/** The sessions of this computer, and those elsewhere; where this one's computer is not known, all are here. */
export function splitByDevice<T extends { deviceId: string }>(
  candidates: readonly T[],
  own: { deviceId: string } | undefined,
): { here: T[]; other: T[]; split: boolean } {
  // An own session that is missing and one with an empty device id are treated alike. Once the own
  // device is known, a candidate with an empty id counts as elsewhere: for own "A", the ids "A",
  // "B" and "" give one here and two there.
  const device = own?.deviceId ?? '';
  if (device === '') return { here: [...candidates], other: [], split: false };
  const isHere = ({ deviceId }: T) => deviceId === device;
  return { here: candidates.filter(isHere), other: candidates.filter(each => !isHere(each)), split: true };
}

/** Sessions that work on something together: who belongs to whom, and a request to them. */
export function workgroupsView(page: ViewPage): DispatchView {
  // Null until the first load succeeds, which is how rendering tells "not known" from "no groups".
  let known: WorkgroupsView | null = null;
  let sessions: DispatchSession[] = [];
  let labels = new Map<string, string>();
  let group: string | null = null;
  let onlyHere = false;
  // Holds keys instead of sessions, because each load brings new session objects.
  const members = new Set<string>();
  // `view` is declared at the end, so it may be read only when a callback runs, not while this
  // function is still building.
  const status = new ViewStatus(page, () => view.render());
  const pickedGroup = () => known?.groups.find(({ id }) => id === group);
  const others = () => sessions.filter(({ isSelf }) => !isSelf);

  const load = async () => {
    // Both answers must arrive before anything is assigned. If one request fails, the old lists
    // and picks stay as they were.
    const [groups, active] = await Promise.all([
      page.ask<WorkgroupsView>({ call: 'workgroups' }),
      page.ask<DispatchSession[]>({ call: 'sessions' }),
    ]);
    known = groups;
    sessions = active;
    // Labels are made over all active sessions, own one included, and come back in the same order,
    // so the index joins them to their keys.
    const texts = uniqueSessionLabels(active, page.listed);
    labels = new Map(active.map((session, at) => [keyOf(session), texts[at]!]));
    // A session that has ended would otherwise still count towards the limit without being visible
    // in the list. Deleting from a Set while going through it is allowed.
    for (const key of members) if (!others().some(session => keyOf(session) === key)) members.delete(key);
    // A picked group that is gone is replaced only when exactly one is left; among several the
    // user has to choose.
    if (!pickedGroup()) group = known.groups.length === 1 ? known.groups[0]!.id : null;
  };
  const reloadAll = () =>
    void status.work(async () => {
      // Cleared here and not in `load`, because leaving and binding report their success first and
      // then load.
      status.clear();
      await load();
    });

  const auto = makeElement('span');
  const autoButton = makeButton('plain apart', '', () => {
    // Unknown counts as on, as it does in `render`, so a click before the first load asks to turn
    // it off.
    const on = !(known?.auto ?? true);
    void page.ask({ call: 'wgAuto', on }).then(
      () => {
        // Changed only after the service agreed, so a failed call leaves the old state on the
        // button.
        if (known) known.auto = on;
        status.say(on ? workgroupTexts.autoOn : workgroupTexts.autoOff);
        view.render();
      },
      (error: Error) => status.fail(error.message),
    );
  });
  const autoRow = makeElement('div', 'line');
  autoRow.append(auto, autoButton);
  const role = makeElement('p', 'muted');
  const roleMissing = makeElement('p', 'error-line', noPersonaText);

  const groups = new PickList('내 워크그룹', key => {
    // In another group the same alias may be somebody else.
    if (key !== group) to.value = '';
    // Rendering comes before the focus: the title field is disabled until a group is picked, and a
    // disabled field cannot take the focus.
    group = key;
    view.render();
    title.focus();
  });
  const leaving = makeElement('p', 'muted', workgroupTexts.leaving);
  const leave = ({ id, label }: LabelledWorkgroup) =>
    makeButton('plain', '나가기', () => {
      void status.work(async () => {
        await page.ask({ call: 'wgLeave', id });
        status.say(workgroupTexts.left(label));
        await load();
      }, '나가지 못했습니다: ');
    });

  const to = makeElement('select');
  to.ariaLabel = '받을 멤버';
  to.addEventListener('change', () => view.render());
  const hint = makeElement('p', 'muted');
  const title = makeElement('input');
  Object.assign(title, { type: 'text', maxLength: 200, placeholder: '제목' });
  title.ariaLabel = '제목';
  title.addEventListener('input', () => view.render());
  const send = () => {
    const picked = pickedGroup();
    const [head, text] = [title.value.trim(), body.value];
    // Ctrl+Enter gets here without the button, so its disabled state does not help and the
    // conditions are checked again.
    if (!picked || head === '' || text.trim() === '') return;
    void status.work(async () => {
      // The empty value stands for the whole group, and then the call has no `to` at all.
      const receiver = to.value ? { to: to.value } : {};
      const call = { call: 'wgSend', id: picked.id, title: head, body: text, ...receiver } as const;
      const { recipients, e2e } = await page.ask<SendReceipt>(call);
      status.say(workgroupTexts.sent(picked.label, recipients, e2e));
      // Emptied only after the request went out; a failure leaves the text for another try.
      title.value = '';
      body.value = '';
    }, '보내지 못했습니다: ');
  };
  const body = messageBox('본문', () => view.render(), send);
  const sendButton = makeButton('primary', '그룹에 보내기', send);
  const sending = makeElement('div', 'group-send');
  sending.append(to, hint, title, body, sendButton);

  const filter = makeButton('plain', '', () => {
    onlyHere = !onlyHere;
    view.render();
  });
  const candidates = new PickList(
    '묶을 세션',
    key => {
      // `delete` returns false for a key that was not there, so one press adds it and the next
      // takes it out.
      if (!members.delete(key)) members.add(key);
      view.render();
    },
    true,
  );
  const picked = () => others().filter(session => members.has(keyOf(session)));
  const question = new NewDeviceQuestion(page, status, load);
  const bind = makeButton('primary', '고른 세션과 묶기', () => {
    const chosen = picked();
    if (chosen.length === 0) return;
    void status.work(async () => {
      const peers = chosen.map(({ clientKind, sessionId }) => ({ clientKind, sessionId }));
      const made = await page.ask<{ groups: LabelledWorkgroup[]; label: string }>({
        call: 'wgCreate',
        members: peers,
      });
      status.say(workgroupTexts.created(made.label));
      members.clear();
      // Set before loading, so that `load` finds the new group in the fresh list and keeps it
      // picked.
      group = made.groups[0]?.id ?? null;
      await load();
    }, '묶지 못했습니다: ');
  });
  bind.title = `이 세션과 고른 세션(${mostMembers}개까지)을 워크그룹으로 묶습니다. 만든 뒤 멤버를 더할 수 없습니다`;
  const reload = reloadButton(reloadAll);

  const renderGroups = () => {
    const listed = known?.groups ?? [];
    const rows = listed.map((each, at) => {
      const button = leave(each);
      button.disabled = status.busy;
      const picked = each.id === group;
      // By its number a command names one of several.
      const label = listed.length > 1 ? `${at + 1}. ${each.label}` : each.label;
      return { key: each.id, text: [picked ? '●' : '○', label], picked, button };
    });
    const empty = known ? '이 세션은 워크그룹에 없습니다. 아래에서 묶을 수 있습니다.' : status.missing;
    groups.show(rows, empty);
    sending.hidden = listed.length === 0;
    leaving.hidden = sending.hidden || !known?.leads;
    const picked = pickedGroup();
    // Replacing the options loses the choice, so it is remembered and put back. If that alias is
    // no longer a member, nothing is selected, the index is -1, and the choice falls back to the
    // whole group.
    const receiver = to.value;
    to.replaceChildren(new Option(workgroupTexts.toAll, ''));
    for (const { self, alias, persona } of picked?.members ?? []) {
      if (!self) to.append(new Option(workgroupTexts.toMember(alias, persona), alias));
    }
    to.value = receiver;
    if (to.selectedIndex === -1) to.value = '';
    hint.textContent = picked ? workgroupTexts.sendHint : workgroupTexts.pickGroup;
    // Work in progress disables the button but not the fields, so the focus and the text stay
    // where they are.
    for (const field of [to, title, body]) field.disabled = !picked;
    sendButton.disabled = !picked || status.busy || title.value.trim() === '' || body.value.trim() === '';
    sendButton.title = to.value
      ? '고른 멤버에게만 보냅니다 (Ctrl+Enter)'
      : '그룹의 다른 멤버 모두에게 보냅니다 (Ctrl+Enter)';
  };
  const renderCandidates = () => {
    const { here, other, split } = splitByDevice(
      others(),
      sessions.find(({ isSelf }) => isSelf),
    );
    filter.hidden = !split;
    filter.textContent = onlyHere ? '다른 PC 세션도 보기' : '이 PC 세션만 보기';
    const rowOf = (session: DispatchSession): PickRow => {
      const key = keyOf(session);
      const picked = members.has(key);
      return { key, text: [picked ? '☑' : '☐', labels.get(key) ?? ''], picked };
    };
    // The plain strings are headings between the rows, with the count of each part.
    const both = [
      `── 이 PC (${here.length}) ──`,
      ...here.map(rowOf),
      `── 다른 PC (${other.length}) ──`,
      ...other.map(rowOf),
    ];
    const isDivided = split && !onlyHere && here.length + other.length > 0;
    // Undivided, `here` is enough: it has all candidates when the device is unknown, and just
    // those of this PC when the filter is on.
    const shown = isDivided ? both : here.map(rowOf);
    const empty =
      split && onlyHere ? '이 PC에 묶을 다른 세션이 없습니다.' : '묶을 다른 활성 세션이 없습니다.';
    candidates.show(shown, known ? empty : status.missing);
    // Looks at all picks, also those the filter hides. One new device is asked about at a time,
    // and binding stays disabled until none is left among them.
    const newDevice = picked().find(session => session.newDevice)?.newDevice;
    question.show(newDevice);
    bind.disabled =
      status.busy || newDevice !== undefined || members.size === 0 || members.size > mostMembers;
  };

  const view: DispatchView = {
    title: 'oru-dispatch 워크그룹',
    body: [
      status.address,
      autoRow,
      role,
      roleMissing,
      headingWith('내 워크그룹', reload),
      groups.element,
      leaving,
      sending,
      headingWith('새 워크그룹 묶기', filter),
      candidates.element,
      question.element,
      bind,
      status.line,
    ],
    buttons: [closeButton('닫기', 'apart')],
    written: [title, body],
    load: reloadAll,
    render() {
      status.render();
      const on = known?.auto ?? true;
      auto.textContent = workgroupTexts.autoState(on);
      autoButton.textContent = on ? '자동 실행 끄기' : '자동 실행 켜기';
      // The role is left out until it is known, while the note on automatic runs already shows
      // because unknown counts as on.
      const ownRole = known ? [workgroupTexts.role(known.role)] : [];
      role.textContent = [...ownRole, ...(on ? [workgroupTexts.autoNote] : [])].join(' · ');
      roleMissing.hidden = !known?.needsRole;
      for (const button of [autoButton, reload]) button.disabled = status.busy;
      renderGroups();
      renderCandidates();
    },
  };
  return view;
}
