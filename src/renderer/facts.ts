import type { DispatchState, InboxMessage } from '../shared/dispatch/records.ts';
import type { AccountState } from '../shared/messages/account.ts';
import type { AppInfo, EngineState } from '../shared/messages/desktop-api.ts';
import type { UpdateView } from '../shared/messages/update.ts';
import type { GoalView, SessionSummary } from '../shared/messages/views.ts';
import type { Preferences } from '../shared/settings/preferences.ts';
import { sameContent, signal } from './dom/signal.ts';

/** The session in the chat pane. A `preview` is only looked at. */
export type ShownSession = { id: string | null; preview: boolean; folder: string | null };

/** The sessions in which a run goes on, and those of them that wait for an answer. */
export type Activity = { running: string[]; waiting: string[] };

/** The goal of the shown session, and when the engine told it. */
export type ShownGoal = { view: GoalView; told: number };

const noDispatch: DispatchState = {
  configured: false,
  signedIn: false,
  sessionRemote: false,
  session: null,
  link: 'connecting',
  unread: 0,
  problem: null,
  unreadBy: {},
  deviceCode: '',
};

export type PageFacts = ReturnType<typeof pageFacts>;

/** What several rooms of the page follow. */
export const pageFacts = () => ({
  shown: signal<ShownSession>({ id: null, preview: false, folder: null }, sameContent),
  engine: signal<EngineState['kind']>('starting'),
  /** These are null until the host has told them. */
  app: signal<AppInfo | null>(null),
  account: signal<AccountState | null>(null, sameContent),
  update: signal<UpdateView | null>(null, sameContent),
  preferences: signal<Preferences | null>(null, sameContent),
  /** Those of the general settings that a file sets, as they hold in the shown session's folder: `ui.thinking`. */
  settings: signal<{ readonly [key: string]: unknown }>({}, sameContent),
  /** Null until the engine has told them. */
  sessions: signal<SessionSummary[] | null>(null),
  activity: signal<Activity>({ running: [], waiting: [] }, sameContent),
  /** Null until the engine has told it. */
  goal: signal<ShownGoal | null>(null),
  /** The sessions in which a goal was proposed that the user has not answered yet. */
  proposed: signal<string[]>([], sameContent),
  /** Why commands run without their job object, as the last of them told. */
  sandboxProblem: signal<string | null>(null),
  /** How the shown session stands with the user's others. */
  dispatch: signal<DispatchState>(noDispatch, sameContent),
  /** A received request that goes with the next prompt, as material. */
  attached: signal<InboxMessage | null>(null),
  /** The role of the shown session; empty for none. */
  persona: signal(''),
  /** How many background tasks of the shown session are at work. */
  tasks: signal(0),
});

/** The shown session, unless it is only looked at. */
export const openSessionOf = ({ shown }: PageFacts): string | null =>
  shown.value.preview ? null : shown.value.id;

/** True while a run goes on in the shown session. */
export const isRunning = ({ shown, activity }: PageFacts): boolean =>
  activity.value.running.some(id => id === shown.value.id);
