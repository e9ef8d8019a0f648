export type InstallSources = {
  env: { [name: string]: string | undefined };
  /** The organisation's update repository, if it has one. */
  organization: { address: string; allowInsecure: boolean } | null;
  /** The update repository of this build. */
  build: string | undefined;
  /** A build of the developers themselves may name a repository in its environment. */
  isDevelopment: boolean;
};

/** Where the workflow's CI installs the application from; empty when nobody offers it. */
export function installBaseUrl({ env, organization, build, isDevelopment }: InstallSources): string {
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
