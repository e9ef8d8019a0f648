import { parseVersion } from './version.ts';

export type InstallSources = {
  env: NodeJS.ProcessEnv;
  /** The organisation's update repository, if it has one. */
  organization: { address: string; allowInsecure: boolean } | null;
  /** The update repository of this build. */
  build: string | undefined;
  version: string;
};

/** Where the workflow tools are installed from; empty when nobody offers them. */
export function installBaseUrl({ env, organization, build, version }: InstallSources): string {
  const isDevelopment = (parseVersion(version)?.dev ?? null) !== null;
  const own = isDevelopment ? repositoryRoot(env.ORU_NEXUS_URL) : null;
  const theirs = repositoryRoot(organization?.address);
  if (!own && theirs && isPlainHttp(theirs) && !organization?.allowInsecure) return '';
  const base = own ?? theirs ?? (build?.includes('/repository/') ? repositoryRoot(build) : null);
  return base ? `${base}/repository/oru-bin` : '';
}

const isPlainHttp = (address: string) => new URL(address).protocol === 'http:';

/** Null for everything but a web address. */
function repositoryRoot(address = ''): string | null {
  const bare = address.trim().replace(/\/+$/, '');
  if (!URL.canParse(bare) || !/^https?:$/.test(new URL(bare).protocol)) return null;
  return bare.replace(/\/repository\/.*$/s, '');
}
