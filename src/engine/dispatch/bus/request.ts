import { connect } from 'node:net';
import type { PlainRecord } from '../../../shared/checks.ts';
import { parseRecord } from '../../../shared/loose-json.ts';

export const idleMs = 3_000;
/** Of a request or an answer. */
export const mostLineBytes = 4 * 1024 * 1024;

/** One question to another program, and its answer; both are one line. */
export function busRequest(address: string, request: PlainRecord, limitMs = idleMs): Promise<PlainRecord> {
  return new Promise((resolve, reject) => {
    const socket = connect(address);
    const pieces: Buffer[] = [];
    let size = 0;
    const fail = (error: Error) => {
      reject(error);
      socket.destroy();
    };
    socket.setTimeout(limitMs, () => fail(new Error('bus: no answer in time')));
    socket.on('error', fail);
    socket.on('close', () => fail(new Error('bus: closed without an answer')));
    socket.on('data', piece => {
      const end = piece.indexOf('\n');
      pieces.push(end === -1 ? piece : piece.subarray(0, end));
      size += pieces.at(-1)!.length;
      if (size > mostLineBytes) fail(new Error('bus: answer too long'));
      else if (end !== -1) {
        const answer = parseRecord(Buffer.concat(pieces).toString('utf8'));
        if (answer) resolve(answer);
        else reject(new Error('bus: answer unreadable'));
        socket.destroy();
      }
    });
    socket.write(`${JSON.stringify(request)}\n`);
  });
}
