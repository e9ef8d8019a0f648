import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { replaceFile } from '../../../node/replace-file.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { OrgKeySummary } from '../../../shared/messages/account.ts';
import type { OrgKeyConfig } from '../build-endpoints.ts';
import type { SignInServer } from '../sign-in/device-login.ts';
import { verifyOrgKey } from './org-key-file.ts';

/** A broken file acts like none, except that nobody signs in at the built-in organisation server. */
export type OrgKeyState =
  { kind: 'none' } | ReturnType<typeof verifyOrgKey> | { kind: 'broken'; why: string };

const fileName = 'org-key.json';

/** Keeps the one imported key file, byte for byte. */
export class OrgKeyStore {
  private readonly file: string;

  constructor(dataDir: string) {
    this.file = join(dataDir, fileName);
  }

  state(config: OrgKeyConfig, now: number): OrgKeyState {
    let bytes: Uint8Array;
    try {
      bytes = readFileSync(this.file);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return { kind: 'none' };
      return { kind: 'broken', why: `org: key file ${fileName} could not be read: ${messageOf(error)}` };
    }
    try {
      return verifyOrgKey(bytes, fileName, config, now);
    } catch (error) {
      return { kind: 'broken', why: messageOf(error) };
    }
  }

  /** Fails with the text for the user; the stored file then stays. */
  importFile(path: string, config: OrgKeyConfig, now: number): OrgKeyState {
    const bytes = readFileSync(path);
    const state = verifyOrgKey(bytes, basename(path), config, now);
    mkdirSync(dirname(this.file), { recursive: true });
    replaceFile(this.file, bytes);
    return state;
  }

  remove(): void {
    rmSync(this.file, { force: true });
  }
}

function orgKeySummaryRows(state: OrgKeyState): OrgKeySummary['rows'] {
  if (state.kind === 'none') {
    return [{ label: '조직 키 파일', value: '가져오지 않음 (빌드 기본 조직 로그인)' }];
  }
  if (state.kind === 'broken') return [{ label: '조직 키 파일', value: `쓸 수 없음 — ${state.why}` }];
  const { org, name, keyId, expires, updateUrl, dispatchUrl } = state.key;
  return [
    { label: '조직', value: name ? `${name} (${org})` : org },
    { label: '서명 키', value: keyId },
    { label: '만료', value: expires ? `${expires}까지` : '없음' },
    { label: '업데이트 서버', value: updateUrl ? '키 파일의 기관 Nexus' : '기본' },
    { label: 'dispatch 서버', value: dispatchUrl ? '있음 (조직 로그인 때 연결)' : '없음' },
  ];
}

export function orgKeySummary(state: OrgKeyState): OrgKeySummary {
  return {
    imported: state.kind === 'imported',
    broken: state.kind === 'broken' ? state.why : null,
    rows: orgKeySummaryRows(state),
  };
}

/** The organisation forbids remote control unless it allows it. */
export function remoteOrgOff(state: OrgKeyState): boolean {
  return state.kind === 'broken' || (state.kind === 'imported' && !state.key.remoteEnabled);
}

/** An organisation with a key file has its own server instead of the built-in one. */
export function mergeSignInServers(builtIn: SignInServer[], state: OrgKeyState): SignInServer[] {
  if (state.kind === 'none') return builtIn;
  const others = builtIn.filter(({ id }) => id !== 'organization');
  return state.kind === 'imported' ? [state.server, ...others] : others;
}
