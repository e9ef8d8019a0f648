import tls from 'node:tls';

/** Newer than the oldest Node that we run on. */
type CertificateLists = {
  getCACertificates?(kind: 'default' | 'system'): string[];
  setDefaultCACertificates?(certificates: string[]): void;
};

/**
 * Accepts the servers that every browser on this Windows accepts. Companies sign their own servers, and some all
 * that passes through their networks, with certificates that only the system knows, and Node does not ask it.
 */
export function trustSystemCertificates(): void {
  if (process.platform !== 'win32') return;
  const { getCACertificates, setDefaultCACertificates } = tls as CertificateLists;
  if (!getCACertificates || !setDefaultCACertificates) return;
  try {
    setDefaultCACertificates([...new Set([...getCACertificates('default'), ...getCACertificates('system')])]);
  } catch {
    // One that cannot be read spoils them all: then it stays with Node's own.
  }
}
