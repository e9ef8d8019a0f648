import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { readJsonObject } from './http.ts';

const fields = ['family_name', 'given_name', 'username', 'display_name', 'email'] as const;

/** What is known of the person, for display only. */
export type AccountProfile = { [K in (typeof fields)[number]]?: string };

const filled = (value: unknown) => (typeof value === 'string' && value.trim()) || undefined;

/** Null when nothing is known. */
export function accountProfile(user: unknown, idToken: string | undefined): AccountProfile | null {
  const given: PlainRecord = isRecord(user) ? user : {};
  const claims = tokenClaims(idToken) ?? {};
  const found: { [K in keyof AccountProfile]: string | undefined } = {
    family_name: filled(given.familyName) ?? filled(given.family_name) ?? filled(claims.family_name),
    given_name: filled(given.givenName) ?? filled(given.given_name) ?? filled(claims.given_name),
    username: filled(given.username) ?? filled(claims.preferred_username),
    display_name: filled(given.display_name),
    email: filled(given.email),
  };
  const profile: AccountProfile = {};
  for (const field of fields) if (found[field]) profile[field] = found[field];
  return Object.keys(profile).length > 0 ? profile : null;
}

/** What a token says of itself. Its signature is not checked: the service does that. */
function tokenClaims(token = ''): PlainRecord | null {
  const parts = token.split('.');
  return parts.length === 3 && parts[1]
    ? readJsonObject(Buffer.from(parts[1], 'base64url').toString())
    : null;
}

/** Whether the account may use the service yet; "unknown" when only the service can tell. */
export function accountRoleStatus(accessToken: string): 'approved' | 'pending' | 'unknown' {
  const claims = tokenClaims(accessToken);
  if (!claims) return 'unknown';
  const { resource_access: access } = claims;
  const entry = isRecord(access) ? access['oru-api'] : undefined;
  const roles = isRecord(entry) && Array.isArray(entry.roles) ? entry.roles : [];
  return roles.includes('user') || roles.includes('admin') ? 'approved' : 'pending';
}

const normaliseName = (name: string | undefined) => name?.trim().replace(/\s+/g, ' ') || null;
const isHangul = (name: string) => /^\p{Script=Hangul}+$/u.test(name);

/** Family name first; Korean names are written without a blank. */
export function fullName(family?: string, given?: string, fallback?: string): string | null {
  const names = [normaliseName(family), normaliseName(given)].filter(name => name !== null);
  return names.join(names.every(isHangul) ? '' : ' ') || normaliseName(fallback);
}
