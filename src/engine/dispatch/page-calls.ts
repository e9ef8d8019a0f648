/*
 * Carries out what the page asks about dispatch and sends each outcome back as a dispatch.result
 * with the same requestId. A request is looked up by its name in one table of calls, and most of
 * these run as the session that is viewed when they begin, which dispatch.focus sets. Calls that
 * need the service go through asViewed, while reading the inbox can fall back on what this
 * computer holds itself. Bug reports take a separate way, over an MCP connection.
 */
import { bugAccountText, bugToolNames, bugUnreachableText } from '../../shared/bug-report.ts';
import type { InboxMessage, LabelledWorkgroup, WorkgroupsView } from '../../shared/dispatch/records.ts';
import { noPersonaText, type Workgroup, workgroupLabel } from '../../shared/dispatch/workgroups.ts';
import { messageOf } from '../../shared/errors.ts';
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { DispatchCall, PageRequest } from '../../shared/messages/page-requests.ts';
import { nameRuleText, parseOptionalName } from '../../shared/text/names.ts';
import type { Answers } from '../answers.ts';
import type { McpConnection } from '../mcp/connection.ts';
import { bugReportDefaults } from '../mcp/tools/bug-images.ts';
import type { DispatchClient } from './client.ts';
import { memberCalled } from './groups/group-sends.ts';
import { type DispatchAddress, peerOf } from './groups/messages.ts';
import { BugReportClient } from './service/bug-reports.ts';
import {
  type DispatchTools,
  mcpConnectingText,
  memberAwayText,
  noSessionText,
  sessionAwayText,
  unlessAway,
} from './service/tools.ts';
import { openedMessage } from './taken-requests.ts';

/**
 * Keyed by the reasons for which bugServer can give no connection. The type of that function is
 * taken from these keys, so a new reason needs its text here first.
 */
const noBugServerTexts = {
  connecting: mcpConnectingText,
  unreachable: bugUnreachableText,
  none: bugAccountText,
};

/**
 * Ties each call's name to a handler that takes just that call's fields, so a new kind of
 * DispatchCall does not compile until it is handled.
 */
type Calls = { [K in DispatchCall['call']]: (call: Extract<DispatchCall, { call: K }>) => Promise<unknown> };

/**
 * An empty persona means that the session has no role: it may not create a workgroup then, and the
 * page is told that one is needed.
 */
export type PageCallsDeps = {
  client: DispatchClient;
  persona: (sessionId: string) => string;
  emit: (output: EngineOutput) => void;
  appVersion: string;
  /** The server that takes bug reports, or why there is none. */
  bugServer: (tools: string[]) => McpConnection | keyof typeof noBugServerTexts;
  revive: (sessionId: string) => void;
  /** Requests run by themselves in the session, or not, also after the next start. */
  keepAuto: (sessionId: string, on: boolean) => void;
};

const labelled = (group: Workgroup): LabelledWorkgroup => ({ ...group, label: workgroupLabel(group) });

/** What the page asks of the dispatch service, always for the session that was shown at that moment. */
export function dispatchAnswers(deps: PageCallsDeps): Answers<'dispatch.call' | 'dispatch.focus'> {
  const { client, emit } = deps;
  // Looks the session up at the moment of the call and refuses when none is there.
  const viewedSlot = () => {
    const slot = client.slotOf(client.viewedSession);
    if (!slot) throw new Error(noSessionText);
    return slot;
  };
  const asViewed = async <T>(work: (tools: DispatchTools, sessionId: string) => Promise<T>): Promise<T> => {
    // The id is taken once, before anything is awaited, so the work stays with this session even
    // if the user looks at another one meanwhile.
    const id = client.slotOf(client.viewedSession)?.id;
    const tools = client.toolsFor(id !== undefined);
    return client.asSession(id!, () => work(tools, id!));
  };
  /** Messages that were read, here or elsewhere, and still wait for a yes to their device. */
  const opened = async (tools: DispatchTools, id: string, listed: InboxMessage[]) => {
    // Those already in the list are left out, so no message is shown twice.
    const others = client.memory.waiting(id).filter(each => !listed.some(message => message.id === each));
    // A message that can no longer be read is skipped, and does not cost the page its whole inbox.
    const read = await Promise.all(others.map(each => tools.read(each).catch(() => null)));
    return read.flatMap(each => (each?.message.newDevice ? [each.message] : []));
  };
  /** What this computer has for the session is there without the service, too. */
  const asReader = <T>(work: (tools: DispatchTools, sessionId: string) => Promise<T>): Promise<T> => {
    // The fallback is taken only when the session is not ready and neighbours have something
    // unread for it. With 2 such messages and no service the inbox opens from here; with 0 it goes
    // the usual way and fails or succeeds like any other call.
    const id = client.viewedSession;
    if (id === null || client.isReady(id) || client.neighbours.unread(id) === 0) return asViewed(work);
    return client.asSession(id, () => work(client.toolsOf(id), id));
  };
  const bugs = () => {
    // Asked anew for each call, so a server that was still connecting a moment ago can be used
    // now. A string is the reason why there is none.
    const server = deps.bugServer(bugToolNames);
    if (typeof server === 'string') throw new Error(noBugServerTexts[server]);
    return new BugReportClient(server);
  };

  const calls: Calls = {
    async rename({ name }) {
      const { id } = viewedSlot();
      // null stands for a name that breaks the rule, and nothing is changed then.
      const parsed = parseOptionalName(name);
      if (parsed === null) throw new Error(`이름은 ${nameRuleText}`);
      client.setName(id, parsed);
      return null;
    },
    inbox: () =>
      asReader(async (tools, id) => {
        const inbox = await tools.inbox();
        const slot = client.slotOf(id);
        // Messages of neighbours are counted apart, so they are taken off here: 5 unread with 2
        // from neighbours leaves 3 for the slot. The floor keeps 1 unread with 2 from neighbours
        // from giving -1.
        if (slot) slot.unread = Math.max(0, inbox.unread - client.neighbours.unread(id));
        client.send();
        return { ...inbox, messages: [...inbox.messages, ...(await opened(tools, id, inbox.messages))] };
      }),
    read: ({ id: messageId }) =>
      asReader(async (tools, id) => {
        // Remembered so as to tell whose count the reading lowers. If it goes from 2 to 1, the
        // message was a neighbour's and is already counted off; if it stays at 2, readOne has to
        // do it.
        const here = client.neighbours.unread(id);
        const { message, request } = await tools.read(messageId);
        if (client.neighbours.unread(id) === here) client.readOne(id);
        // Noted with the address of its sender, as a message that was opened and not as a request
        // that runs.
        client.taken.add(id, openedMessage({ kind: 'session', ...peerOf(message.from) }));
        client.send();
        // Kept as waiting until its device is trusted, so that the inbox can show it again after
        // it counts as read.
        if (message.newDevice) client.memory.wait(id, request);
        return message;
      }),
    async trust({ device, code }) {
      client.trustDevice(device, code);
      return null;
    },
    sessions: () => asViewed(tools => tools.sessions()),
    workgroups: () =>
      asViewed(async (tools, id): Promise<WorkgroupsView> => {
        const groups = await tools.workgroups();
        const { off, runs } = client.books.of(id);
        const role = deps.persona(id);
        const leads = client.leads(id);
        return { groups: groups.map(labelled), auto: !off, runs, role, needsRole: role === '', leads };
      }),
    wgCreate: ({ members }) =>
      asViewed(async (tools, id) => {
        // Checked before the service is asked, so that no group comes into being for a session
        // without a role.
        if (deps.persona(id) === '') throw new Error(noPersonaText);
        const group = labelled(await tools.createWorkgroup(members));
        return { groups: [group], label: group.label };
      }),
    wgSend: ({ id, to: name, title, body }) =>
      asViewed(async tools => {
        // Without a name the message goes to the whole group; with one, the address is narrowed to
        // that member's alias.
        let to: DispatchAddress = { kind: 'workgroup', workgroup_id: id };
        if (name !== undefined) {
          const group = (await tools.workgroups()).find(each => each.id === id);
          if (!group) throw new Error('그 워크그룹에 속해 있지 않습니다');
          to = { kind: 'workgroup_member', workgroup_id: id, alias: memberCalled(group, name) };
        }
        // What is sent from the page starts a chain of its own, so it counts from 0.
        const mark = { workgroupId: id, hop: 0 };
        return unlessAway(tools.sendMessage({ kind: 'request', to, title, body, mark }), memberAwayText);
      }),
    wgLeave: ({ id }) =>
      asViewed(async tools => {
        await tools.leaveWorkgroup(id);
        return null;
      }),
    async wgAuto({ on }) {
      // Requests of this computer run by themselves without the service, too.
      const id = client.viewedSession;
      if (id === null) throw new Error(noSessionText);
      const book = client.books.of(id);
      // The switch is set and stored before anything is started below. Turning it off does no more
      // than this; what waits stays where it is.
      book.off = !on;
      deps.keepAuto(id, on);
      if (on) {
        // Switching on gives the session a fresh count of runs, whatever it had used up before.
        book.runs = 0;
        // Also what has come while it was off.
        client.groupRuns.check(id, { forced: true, pushed: true });
        client.neighbours.direct.resume(id);
        deps.revive(id);
      }
      return null;
    },
    send: ({ to, title, body }) =>
      asViewed(tools => unlessAway(tools.send(to, title, body), sessionAwayText)),
    // bugs() may throw before there is a promise; answer() calls it inside its try, so the page
    // still gets that text as an error.
    bugMine: () => bugs().mine(),
    bugReport: report => {
      const { version, os } = bugReportDefaults(deps.appVersion);
      return bugs().report(report, version, os);
    },
  };

  const answer = async (request: PageRequest<'dispatch.call'>): Promise<void> => {
    const { requestId } = request;
    try {
      // The type system cannot tie the name that was looked up to the fields of the same request,
      // hence the cast; Calls has checked the pairs.
      const value = await (calls[request.call] as (call: DispatchCall) => Promise<unknown>)(request);
      emit({ type: 'dispatch.result', requestId, ok: true, value, error: null });
    } catch (error) {
      emit({ type: 'dispatch.result', requestId, ok: false, value: null, error: messageOf(error) });
    }
  };
  // The handler does not wait, so several calls may be under way at once and their results come in
  // the order in which they finish.
  return {
    'dispatch.call': request => void answer(request),
    'dispatch.focus': ({ sessionId }) => client.view(sessionId),
  };
}
