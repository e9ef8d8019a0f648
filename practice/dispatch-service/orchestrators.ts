/*
 * Lets sessions register under product names and send requests to each other by those names. One
 * call method serves all tools: it first works out the caller's own registration and unread
 * requests, then branches on the tool. A request is stored for the session that holds the product
 * at that moment, the hook is told, and the receiver finds it through its inbox until it reads it.
 */
import { randomUUID } from 'node:crypto';
import type { PlainRecord } from '../../src/shared/checks.ts';
import { recordIn, textIn } from '../../src/shared/loose-json.ts';
import { type ActiveSession, keyOf, Refusal } from './exchange.ts';

type Product = { user: string; product: string; group: string; key: string };
type Request = { record: PlainRecord & { id: string }; user: string; to: string; read: boolean };

const fail = (code: string, message: string): never => {
  throw new Refusal(code, message);
};

/** Orchestrators know each other by the names of their products, and ask each other for work. */
export class OrchestratorExchange {
  /**
   * Keyed by user and product, as in "user/product", so two users can use the same name.
   * Registering a name again replaces its earlier holder.
   */
  readonly products = new Map<string, Product>();
  private readonly requests: Request[] = [];
  /** Hears of every request, with the session it is for. */
  onRequest: (request: PlainRecord, key: string) => void = () => {};

  readonly tools = ['register', 'unregister', 'inbox', 'read', 'send', 'list', 'status'].map(name => ({
    name: `orch_${name}`,
    description: `orch ${name}`,
    inputSchema: { type: 'object' },
  }));

  call(caller: ActiveSession, tool: string, input: PlainRecord): PlainRecord {
    const { user } = caller;
    const key = keyOf(caller);
    // A session that registered several products acts as the one that stands first in the map.
    const own = [...this.products.values()].find(each => each.key === key);
    const unread = this.requests.filter(({ to, read }) => to === key && !read);
    switch (tool) {
      case 'orch_register': {
        const product = textIn(input, 'product');
        // Allows 2 to 41 characters: a small letter, then 1 to 40 letters, digits or hyphens. With
        // no slash allowed, the product is always the part after the last slash of the map key.
        if (!/^[a-z][a-z0-9-]{1,40}$/.test(product)) fail('invalid_request', 'bad product');
        // Without a workgroup the session gets one of its own, named "solo-" and the first eight
        // characters of its id.
        const group = textIn(input, 'workgroup_id') || `solo-${caller.session_id.slice(0, 8)}`;
        this.products.set(`${user}/${product}`, { user, product, group, key });
        return { workgroup_id: group };
      }
      case 'orch_unregister':
        this.products.delete(`${user}/${textIn(input, 'product')}`);
        return {};
      case 'orch_inbox':
        return { requests: unread.map(({ record }) => record) };
      case 'orch_read': {
        const found = this.requests.find(({ record, to }) => record.id === input.id && to === key);
        if (!found) return fail('not_found', 'no request has that id');
        found.read = true;
        return found.record;
      }
      case 'orch_send': {
        const product = textIn(recordIn(input, 'to'), 'product');
        const receiver = this.products.get(`${user}/${product}`);
        // The sender must be registered as well, because the record names its product and group as
        // the origin.
        if (!own || !receiver) return fail('not_found', 'no such orchestrator');
        const record = {
          id: randomUUID(),
          kind: input.kind ?? 'request',
          hop: input.hop ?? 0,
          title: input.title,
          body: input.body,
          from: { orchestrator: true, product: own.product, workgroup_id: own.group },
          ...(input.reply_to ? { reply_to: input.reply_to } : {}),
        };
        // Bound to the session and not to the product: if another session takes over the name
        // later, this request stays with the first.
        this.requests.push({ record, user, to: receiver.key, read: false });
        this.onRequest(record, receiver.key);
        return { id: record.id };
      }
      case 'orch_list':
        return {
          orchestrators: [...this.products.values()]
            .filter(each => each.user === user)
            .map(({ product, group }) => ({ product, workgroup_id: group })),
        };
      case 'orch_status':
        return { registered: own !== undefined, unread: unread.length };
      default:
        return fail('invalid_request', `unknown tool ${tool}`);
    }
  }
}
