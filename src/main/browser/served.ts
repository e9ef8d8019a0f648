import { connect } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';

const hosts = ['127.0.0.1', '::1'];
const tries = 6;
const betweenMs = 500;
const patienceMs = 1_000;

/** Whether a server of this computer is there. One that has just started may tell its address before it listens. */
export async function isServed(address: string): Promise<boolean> {
  if (!URL.canParse(address)) return false;
  const { protocol, port } = new URL(address);
  const number = Number(port || (protocol === 'https:' ? 443 : 80));
  for (let tried = 0; tried < tries; tried += 1) {
    if (tried > 0) await pause(betweenMs);
    const answered = await Promise.any(hosts.map(host => reach(host, number))).catch(() => false);
    if (answered) return true;
  }
  return false;
}

function reach(host: string, port: number): Promise<true> {
  const socket = connect({ host, port, timeout: patienceMs });
  return new Promise<true>((resolve, reject) => {
    socket.on('connect', () => resolve(true));
    socket.on('timeout', reject).on('error', reject);
  }).finally(() => socket.destroy());
}
