import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '../../src/node/replace-file.ts';
import { isRecord } from '../../src/shared/checks.ts';

/** Who signs in. An account without approval gets tokens that open nothing. */
export type PracticeUser = {
  username: string;
  familyName: string;
  givenName: string;
  email: string;
  approved: boolean;
};

/** One sign-in that was granted, with everything issued for it. */
export type Grant = {
  id: string;
  realm: 'organization' | 'personal';
  client: string;
  user: PracticeUser;
  /** Only the newest refresh token is accepted. */
  refresh: string;
  /** Access tokens with the time they end. */
  access: { [token: string]: number };
};

export const secret = (name: string) => `${name}-${randomBytes(18).toString('base64url')}`;

const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
/** Readable as a real one is; only this service could tell whether the signature is sound. */
export const webToken = (claims: object) =>
  [part({ alg: 'ES256', typ: 'JWT' }), part(claims), randomBytes(32).toString('base64url')].join('.');

type Kept = { port: number; tlsPort: number; grants: Grant[] };

/** What outlives the service, when it was given a folder. */
export class Records {
  private readonly file: string | null;
  readonly kept: Kept = { port: 0, tlsPort: 0, grants: [] };

  constructor(folder: string | undefined) {
    this.file = folder === undefined ? null : join(folder, 'account-service.json');
    if (folder === undefined || this.file === null) return;
    mkdirSync(folder, { recursive: true });
    try {
      const stored: unknown = JSON.parse(readFileSync(this.file, 'utf8'));
      if (isRecord(stored) && Array.isArray(stored.grants)) Object.assign(this.kept, stored);
    } catch {
      // A first start, or a damaged file: everybody signs in again.
    }
  }

  save(): void {
    const now = Date.now();
    for (const { access } of this.kept.grants) {
      for (const [token, end] of Object.entries(access)) if (end < now) delete access[token];
    }
    if (this.file !== null) replaceFile(this.file, JSON.stringify(this.kept));
  }

  holderOf(accessToken: string): Grant | undefined {
    return this.kept.grants.find(({ access }) => (access[accessToken] ?? 0) > Date.now());
  }

  /** Also for a token that has been replaced since. */
  revoke(grantId: string): boolean {
    const { grants } = this.kept;
    const index = grants.findIndex(({ id }) => id === grantId);
    if (index >= 0) grants.splice(index, 1);
    this.save();
    return index >= 0;
  }
}
