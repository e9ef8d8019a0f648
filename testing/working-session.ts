import { randomBytes } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { Question } from '../practice/model-server/question.ts';
import { startModelServer } from '../practice/model-server/server.ts';
import type { Answer } from '../practice/model-server/steps.ts';
import { transcriptRecords } from '../src/engine/context/memory/transcript-stream.ts';
import { promptOf } from '../src/engine/dispatch/transcript-facts.ts';
import { upsertModelRow } from '../src/engine/models/table/model-table.ts';
import { readRecords } from '../src/engine/sessions/transcript/read-records.ts';
import type { EngineOutput } from '../src/shared/messages/engine-outputs.ts';
import type { WaitingPrompt } from '../src/shared/messages/fields.ts';
import type { DispatchCall } from '../src/shared/messages/page-requests.ts';
import { EngineProcess } from './engine-process.ts';

type Given = { id: string; kind: string; title: string; body: string };

const requestForm =
  /<dispatch-request id="([^"]+)" kind="(\w+)".*\n[\s\S]*?\ntitle: (.*)\n\n([\s\S]*?)\n<\/dispatch-request>/g;
const requestsOf = (text: string): Given[] =>
  [...text.matchAll(requestForm)].map(match => {
    const [, id, kind, title, body] = match as unknown as [string, string, string, string, string];
    return { id, kind, title, body };
  });

/** Everything that is asked and answered in a long trial stands in one conversation. */
const window = 10_000_000;

/**
 * The session of a real engine that can be killed. Its page does with prompts what the real one does, and its model
 * works through whatever it is asked.
 */
export class WorkingSession {
  readonly role: string;
  id = '';
  /** Each request and each answer that the session was given, once. */
  readonly given: Given[] = [];
  /** The requests in whose runs the user has typed or pressed Stop, and those that a kill has cut off. */
  readonly touched = new Set<string>();
  readonly cut = new Set<string>();
  private readonly home: string;
  private readonly dataDir: string;
  private readonly key = JSON.stringify({
    suite: 'oru-e2e-1',
    kem_private: randomBytes(32).toString('base64url'),
    sign_seed: randomBytes(32).toString('base64url'),
  });
  private engine!: EngineProcess;
  private count = 0;
  private runId: string | null = null;
  private inRun: string[] = [];
  /** What waits for the answer to each part: nobody can tell which of the requests in a run it was asked for. */
  private readonly waitsFor = new Map<string, string[]>();
  private isTyped = false;
  private waiting: WaitingPrompt[] = [];
  private stopped: 'byHand' | 'toSend' | null = null;
  /** What the model has in hand, and how far it is with the first. */
  private tasks: Given[] = [];
  private step = 0;

  private constructor(home: string, role: string) {
    this.home = home;
    this.role = role;
    this.dataDir = join(home, role);
  }

  /** Several in one home are programs on one computer. */
  static async start(home: string, role: string, service: string): Promise<WorkingSession> {
    const session = new WorkingSession(home, role);
    const models = await startModelServer({ instant: true, window });
    onTestFinished(() => models.close());
    onTestFinished(() => session.engine.kill());
    models.script(Array(100_000).fill((question: Question) => session.answer(question)));
    mkdirSync(session.dataDir);
    const file = join(session.dataDir, 'settings.json');
    const settings = {
      auto_memory: { enabled: false },
      ui: { promptSuggestion: false },
      session_remote: true,
      mcp_servers: [{ name: 'dispatch', url: service, auth: 'org', dispatch: true }],
    };
    writeFileSync(file, JSON.stringify(settings));
    const row = { id: 'practice-1', provider: 'anthropic', baseUrl: models.url, key: 'practice' } as const;
    upsertModelRow(file, { ...row, contextWindow: window });
    await session.open();
    session.engine.post({ type: 'persona.set', sessionId: session.id, name: role });
    return session;
  }

  private async open(): Promise<void> {
    const engine = new EngineProcess();
    this.engine = engine;
    engine.child.on('message', output => {
      if (this.engine === engine) this.hear(output as EngineOutput);
    });
    const facts = { home: this.home, appVersion: '1.0.0', devModels: true, agentTerminal: false };
    engine.post({ type: 'host.hello', protocol: 67, dataDir: this.dataDir, ...facts });
    await engine.next(({ type }) => type === 'engine.ready');
    const account = { models: [], defaultModel: null, server: 'personal', serverName: null, apiUrl: null };
    engine.post({ type: 'host.account', signedIn: true, ...account });
    const shown = engine.next(output => output.type === 'session.view' && output.view !== null);
    const cwd = this.dataDir;
    engine.post(
      this.id
        ? { type: 'session.open', sessionId: this.id }
        : { type: 'session.create', cwd, model: 'practice-1', mode: 'bypassPermissions' },
    );
    this.id = ((await shown) as EngineOutput & { type: 'session.view' }).view!.id;
    engine.post({ type: 'dispatch.focus', sessionId: this.id });
  }

  /** The program is killed, and the user starts it again. */
  async kill(): Promise<void> {
    const { engine } = this;
    await engine.kill();
    // What it has told of the last prompts may be lost.
    for (const { text } of this.waiting) this.join(text);
    for (const id of this.inRun) this.cut.add(id);
    Object.assign(this, { runId: null, inRun: [], isTyped: false, waiting: [], tasks: [], step: 0 });
    await this.open();
  }

  async call(given: DispatchCall): Promise<unknown> {
    const requestId = this.newId();
    const isAnswer = (output: EngineOutput) =>
      output.type === 'dispatch.result' && output.requestId === requestId;
    const answer = this.engine.next(isAnswer, 60_000);
    this.engine.post({ type: 'dispatch.call', requestId, ...given });
    const { value, error } = (await answer) as EngineOutput & { type: 'dispatch.result' };
    if (error !== null) throw new Error(error);
    return value;
  }

  /** The requests in the conversation: one that was given twice stands there twice. */
  async begun(): Promise<string[]> {
    const file = join(this.dataDir, 'sessions', this.id, 'transcript.jsonl');
    const ids: string[] = [];
    for await (const record of readRecords(transcriptRecords(file))) {
      if (record.type === 'user') ids.push(...requestsOf(promptOf(record)).map(({ id }) => id));
    }
    return ids;
  }

  // The page and its user.

  /** He writes something, stops what goes on, or has what he writes read at once. */
  stepIn(how: 'types' | 'stops' | 'sends now'): void {
    if (how === 'types' || !this.runId) {
      if (how !== 'stops') this.send({ id: this.newId(), text: '둘러봐 줘', unasked: null });
      return;
    }
    this.touch();
    const { runId } = this;
    this.stopped = how === 'stops' ? 'byHand' : 'toSend';
    const now = { op: 'now', id: this.newId(), text: '이것부터 봐 줘', unasked: null };
    this.engine.post(how === 'stops' ? { type: 'run.cancel', runId } : { type: 'run.queue', runId, ...now });
  }

  private newId(): string {
    this.count += 1;
    return `${this.role}-${this.count}`;
  }

  private touch(): void {
    this.isTyped = true;
    for (const id of [...this.inRun, ...this.cut]) this.touched.add(id);
  }

  private hear(output: EngineOutput): void {
    const { engine } = this;
    if (output.type === 'token.request' || output.type === 'e2eKey.request') {
      const key = output.type === 'token.request' ? 'alice' : this.key;
      engine.post({ type: 'key.reply', id: output.id, key, error: null });
    } else if (output.type === 'remote.input') {
      this.note(output.text);
      this.send({ id: this.newId(), text: output.text, unasked: output.unasked ?? 'other' });
    } else if (output.type === 'run.event' && output.runId === this.runId) {
      const { event } = output;
      if (event.kind === 'queue') this.waiting = event.items;
      if (event.kind === 'queue') for (const { text } of event.items) this.note(text);
      if (event.kind === 'queued_prompt') {
        this.waiting = this.waiting.filter(({ id }) => id !== event.id);
        this.join(event.text);
      }
      if (event.kind === 'done') this.ended();
    } else if (output.type === 'run.event' && output.event.kind === 'queue_returned') {
      // The run was over already. After a stop the engine gives again what others have written.
      if (this.stopped !== 'byHand') for (const prompt of output.event.items) this.send(prompt);
    }
  }

  private note(text: string): void {
    const news = requestsOf(text).filter(({ id }) => !this.given.some(each => each.id === id));
    this.given.push(...news);
  }

  private join(text: string): void {
    for (const { id, title } of requestsOf(text)) {
      // With the answer to a part, what has waited for it goes on.
      const waited = [...this.waitsFor].flatMap(([part, ids]) => (title.includes(part) ? ids : []));
      this.inRun.push(id, ...waited);
    }
    if (this.isTyped) this.touch();
  }

  private send(prompt: WaitingPrompt): void {
    if (!this.runId) return void this.run([prompt]);
    if (!prompt.unasked) this.touch();
    this.engine.post({ type: 'run.queue', runId: this.runId, op: 'add', ...prompt });
  }

  private run([first, ...queued]: WaitingPrompt[]): void {
    if (!first) return;
    const { id, text: prompt, unasked } = first;
    this.runId = this.newId();
    this.stopped = null;
    if (!unasked) this.touch();
    this.join(prompt);
    this.engine.post({
      ...{ type: 'run.start', runId: this.runId, sessionId: this.id, cwd: this.dataDir, id, prompt },
      ...(unasked ? { unasked, hidden: true } : {}),
      ...(queued.length > 0 ? { queued } : {}),
    });
  }

  private ended(): void {
    const { waiting, stopped } = this;
    Object.assign(this, { runId: null, waiting: [] });
    if (stopped !== 'toSend') Object.assign(this, { inRun: [], isTyped: false });
    if (stopped === 'byHand') Object.assign(this, { tasks: [], step: 0 });
    // What others have written comes again by itself after a stop.
    else this.run(waiting);
  }

  // The model.

  private answer({ messages }: Question): Answer {
    const textsIn = ({ content }: Question['messages'][number]) =>
      content.flatMap(block => (block.type === 'text' ? block.text : []));
    const last = messages.slice(messages.findLastIndex(({ role }) => role === 'assistant') + 1);
    const texts = last.flatMap(textsIn);
    const news = texts.flatMap(requestsOf).filter(({ id }) => !this.tasks.some(task => task.id === id));
    this.tasks.push(...news);
    const pause = { wait: Math.random() * 30 };
    const looks = { tool: 'Glob', input: { pattern: '*' } };
    for (;;) {
      const [task] = this.tasks;
      if (!task) {
        if (texts.some(text => text.startsWith('둘러봐'))) return [pause, looks];
        // What it says last is about what it was told last.
        const told = messages.flatMap(message => (message.role === 'user' ? textsIn(message) : [])).at(-1)!;
        return [pause, { text: told.endsWith('봐 줘') ? `${told}: 끝` : '끝' }];
      }
      const call = this.nextCall(task, this.step);
      this.step += 1;
      if (call)
        return [pause, call === 'looks' ? looks : { tool: 'WorkgroupSend', input: { body: '…', ...call } }];
      this.tasks.shift();
      this.step = 0;
    }
  }

  /** A request is done in one step, and then answered, handed on, or forgotten, as its text wants it. */
  private nextCall({ id, kind, title, body }: Given, step: number): 'looks' | object | null {
    if (kind === 'request' && step === 0) return 'looks';
    if (kind === 'request' && step === 1 && body !== '답하지 마') {
      if (body === '나눠서') this.waitsFor.set(`${title}의 부분`, [...this.inRun]);
      return body === '나눠서'
        ? { to: 'tester', title: `${title}의 부분` }
        : { reply_to: id, title: `${title} 끝` };
    }
    const [, whole] = /^(.*)의 부분 끝$/.exec(title) ?? [];
    const asked = this.given.find(each => each.kind === 'request' && each.title === whole);
    return kind === 'reply' && step === 0 && asked ? { reply_to: asked.id, title: `${whole} 끝` } : null;
  }
}
