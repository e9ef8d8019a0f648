import { networkInterfaces } from 'node:os';

/** A page can ask for any number of them. */
const mostRefused = 100;
/** It may also be made to load without end. */
const longestLoadMs = 10_000;

/**
 * Where the page in a pane may reach. The agent can write what it has read into a page of this machine, and such a
 * page loads by itself: from then on it reaches only this machine, and whom it had reached before.
 */
export class Reach {
  /** The agent has acted since the user last opened something here, or loaded it anew. */
  private acted = false;
  /** What the user has opened may load whole until then, whatever the agent does meanwhile. */
  private wholeUntil = 0;
  /** It has yet to come: a server may take its time. What is still loading is the page before it. */
  private awaited = false;
  /** Something of this machine has come into the page since then. */
  private local = false;
  private readonly reached = new Set<string>();
  /** The hosts that were kept from it, each with the place of the page that has last asked for it. */
  readonly refused = new Map<string, string>();
  private place = '';
  private readonly onRefused: () => void;

  constructor(onRefused: () => void) {
    this.onRefused = onRefused;
  }

  /** The user wants to see what is there. */
  open(address: string): void {
    this.acted = false;
    this.wholeUntil = performance.now() + longestLoadMs;
    this.awaited = true;
    this.local = isOfThisMachine(address);
    this.refused.clear();
  }

  /** The user has read who was kept from the page, and loads it anew all the same. That says nothing of another page. */
  trust(): void {
    for (const [host, place] of this.refused) if (place === this.place) this.reached.add(host);
  }

  agentActs(): void {
    this.acted = true;
  }

  /** A page of this machine is held back. */
  get held(): boolean {
    return this.acted && this.local;
  }

  /** Another page has come, perhaps without a question. */
  arrived(address: string): void {
    if (this.awaited) this.wholeUntil = performance.now() + longestLoadMs;
    this.awaited = false;
    this.place = placeOf(address);
    this.notePlace(address);
  }

  /** Nothing is loading any more. */
  loaded(): void {
    if (!this.awaited) this.endLoad();
  }

  /** What loads from now on the user has not asked for. */
  endLoad(): void {
    this.awaited = false;
    this.wholeUntil = 0;
  }

  /** Whether the page may have that, or may lead there: a script can follow a link as well as any user. */
  allows(address: string, isLink = false): boolean {
    this.notePlace(address);
    if (!/^(?:https?|wss?):/i.test(address) || isOfThisMachine(address) || !this.local) return true;
    const { hostname } = new URL(address);
    const isFree = !this.acted || (!isLink && performance.now() < this.wholeUntil);
    if (isFree) this.reached.add(hostname);
    if (this.reached.has(hostname)) return true;
    const isNew = !this.refused.has(hostname);
    if (isNew && this.refused.size === mostRefused) return false;
    this.refused.set(hostname, this.place);
    if (isNew) this.onRefused();
    return false;
  }

  private notePlace(address: string): void {
    if (isOfThisMachine(address)) this.local = true;
  }
}

/** The pages of one server can do everything to each other. */
const placeOf = (address: string) => /^https?:\/\/[^/]+|[^?#]*/i.exec(address)![0];

/** A file, or what a server on this machine gives. */
export function isOfThisMachine(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  if (protocol === 'file:') return true;
  const host = hostname.replace(/\.$/, '');
  if (/^(?:(?:.+\.)?localhost|127\.[\d.]+|0\.0\.0\.0|\[::1?\]|\[::ffff:7f[\da-f]{2}:[\da-f]+\])$/.test(host))
    return true;
  const bare = host.replace(/^\[|\]$/g, '');
  return Object.values(networkInterfaces()).some(places => places?.some(({ address }) => address === bare));
}
