/*
 * Shapes what passes between the engine and the remote host: the session details and frame types
 * that go out, the three commands that may come in, and the state lines shown to the user.
 * Outgoing bodies arrive as finished JSON and are wrapped in an envelope, while incoming text is
 * parsed and narrowed until only a known command is left. Nothing here keeps state.
 */
import { randomBytes } from 'node:crypto';
import type { PlainRecord } from '../../../shared/checks.ts';
import { parseRecord, recordIn } from '../../../shared/loose-json.ts';

/** An open session as the phone lists it. */
export type RemoteSessionInfo = {
  sid: string;
  cwd: string;
  title: string;
  model: string;
  running: boolean;
  pid: number;
};

export type RemoteState = { kind: 'off' } | { kind: 'noHost' } | { kind: 'connected'; sessions: number };

export type RemoteFrameType =
  'register' | 'update' | 'unregister' | 'event' | 'delta' | 'approval.request' | 'approval.resolved';

const deviceCommandTypes = ['prompt.submit', 'approval.answer', 'session.interrupt'] as const;
export type DeviceCommandType = (typeof deviceCommandTypes)[number];
export type DeviceCommand = { type: DeviceCommandType; sid: string; body: PlainRecord };

export const remoteOrgOffText =
  '조직 정책으로 꺼짐: 조직 키 파일에 remote.enabled가 없거나 꺼져 있습니다. 관리자에게 원격 제어를 켠 키 파일을 받으세요.';

export function remoteStateText(state: RemoteState): string {
  switch (state.kind) {
    case 'off':
      return '꺼짐';
    case 'noHost':
      return '호스트 없음: oru remote serve가 떠 있지 않습니다. 뜨면 2초 안에 붙습니다';
    case 'connected':
      return `연결됨 · 올린 세션 ${state.sessions}개`;
  }
}

/** `body` is JSON already: a history of thousands of events is not written twice. */
export function remoteFrameText(type: RemoteFrameType, sid: string, body: string, time = new Date()): string {
  const head = JSON.stringify({
    v: 1,
    type,
    sid,
    id: randomBytes(12).toString('hex'),
    ts: time.toISOString(),
  });
  // The head loses its closing brace and gets it back after the body: `{"v":1}` and `{}` would
  // give `{"v":1,"body":{}}`. So `body` must be valid JSON, for nothing checks it here.
  return `${head.slice(0, -1)},"body":${body}}`;
}

export function parseDeviceCommand(text: string): DeviceCommand | null {
  const frame = parseRecord(text);
  const type = deviceCommandTypes.find(known => known === frame?.type);
  // The version must be the number 1, not the string "1", and an empty `sid` is refused as well.
  if (frame?.v !== 1 || !type || typeof frame.sid !== 'string' || !frame.sid) return null;
  return { type, sid: frame.sid, body: recordIn(frame, 'body') };
}
