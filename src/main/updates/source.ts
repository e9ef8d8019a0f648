import type { Version } from '../account/version.ts';
import { formatVersion, isDevelopment } from './versions.ts';

/** A folder with the versions of one line of builds. */
export type UpdateSource = {
  /** The application's folder in the repository, without a slash at its end. */
  base: string;
  development: boolean;
};

/** A version, and where it lies. */
export type Found = { source: UpdateSource; latest: Version };

export type SourceFacts = {
  version: Version;
  /** Servers named by settings and environment, the first that counts first. Only development builds heed them. */
  named: unknown[];
  /** What the organisation's key file says. */
  organization: { address: string; allowInsecure: boolean } | null;
  /** The repository folder of this build. */
  build: string | undefined;
};

/** Where updates come from, or why from nowhere. */
export function chooseSource(facts: SourceFacts): UpdateSource | 'none' | 'insecure' {
  const development = isDevelopment(facts.version);
  const own = development ? facts.named.map(repositoryBaseOf).find(base => base !== null) : null;
  if (own) return { base: own, development };
  const { organization } = facts;
  const theirs = repositoryBaseOf(organization?.address);
  if (theirs?.startsWith('http:') && !organization?.allowInsecure) return 'insecure';
  const base = theirs ?? serverAddress(facts.build);
  return base ? { base, development } : 'none';
}

function repositoryBaseOf(server: unknown): string | null {
  const address = serverAddress(server);
  return address && `${address}/repository/oru-bin/oru-windows`;
}

/** Null for everything but a web address. */
function serverAddress(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const address = value.trim().replace(/\/+$/, '');
  if (!URL.canParse(address)) return null;
  const { protocol, hostname } = new URL(address);
  return /^https?:$/.test(protocol) && hostname ? address.replace(/^https?:/i, protocol) : null;
}

function lineFolder({ base, development }: UpdateSource): string {
  if (!development) return `${base}/release`;
  return `${base.replace('/repository/oru-bin/', '/repository/oru-bin-dev/')}/dev`;
}

/** Files that hold the latest version's number, the second for servers without the first. */
export function latestVersionFiles(source: UpdateSource): string[] {
  const latest = `${lineFolder(source)}/latest`;
  return [`${latest}/VERSION`, latest];
}

/** The list of installers, its signature and the installers lie there. */
export function versionFolder(source: UpdateSource, version: Version): string {
  return `${lineFolder(source)}/${formatVersion(version)}`;
}
