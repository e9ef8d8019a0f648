import type { ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';

/** What the service is asked for, as faults name it. */
export const questions = ['discovery', 'device', 'token', 'session', 'revoke', 'logout', 'traces'] as const;
export type Question = (typeof questions)[number];

/** One answer that is not the usual one. */
export type Fault = {
  /** Milliseconds before anything is said. */
  wait?: number;
  /** Without status and body the usual answer follows the wait. */
  status?: number;
  headers?: { [name: string]: string };
  /** A text is sent as it stands, anything else as JSON. */
  body?: unknown;
  /** Takes the question and never answers, or hangs up. */
  silent?: true;
  cut?: true;
};

export const slowDown: Fault = { status: 400, body: { error: 'slow_down' } };
export const refusedRenewal: Fault = { status: 400, body: { error: 'invalid_grant' } };
export const rubbish: Fault = { status: 200, body: '<html>\u0000{"access_token":' };

/** True when the fault has answered in the place of the service. */
export async function commit(fault: Fault, response: ServerResponse): Promise<boolean> {
  if (fault.wait) await sleep(fault.wait);
  if (fault.silent) return true;
  if (fault.cut) {
    response.destroy();
    return true;
  }
  if (fault.status === undefined && fault.body === undefined) return false;
  const { status = 200, headers = {}, body = '' } = fault;
  response.writeHead(status, { 'content-type': 'application/json', ...headers });
  response.end(typeof body === 'string' ? body : JSON.stringify(body));
  return true;
}
