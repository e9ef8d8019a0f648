/*
 * Downloads an installer together with its signed checksum list and returns it after a chain of
 * checks. The list's signature is verified before a line of the list is used; the list then gives
 * the installer's name and digest, and the digest is compared before the Authenticode state is
 * asked for. The signature of the running application decides how strict the choice of installer
 * and the last checks are. Nothing here removes the work folder, neither after success nor after a
 * failure.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { catalogText } from '../../shared/texts/catalogue.ts';
import type { Version } from '../account/version.ts';
import { type AuthenticodeDeps, authenticodeOf } from './authenticode.ts';
import { downloadFile } from './download.ts';
import { refuseList } from './list-signature.ts';
import { UpdateError } from './requests.ts';
import { type UpdateSource, versionFolder } from './source.ts';
import { formatVersion, isDevelopment } from './versions.ts';

/** An installer that has been proven to be the maker's. */
export type PreparedUpdate = { version: string; file: string; sha256: string; work: string };

export type PrepareDeps = AuthenticodeDeps & {
  fetch: typeof fetch;
  arch: string;
  /** This application's own program. */
  program: string;
  keys: readonly string[];
};

const mebibyte = 1_048_576;
const listName = 'sha256sums.txt';

/** Gets the installer of a version into a new folder and proves it; else it fails with a text for the user. */
export async function prepareUpdate(
  deps: PrepareDeps,
  source: UpdateSource,
  latest: Version,
  work: string,
  report: (text: string) => void,
): Promise<PreparedUpdate> {
  const version = formatVersion(latest);
  const folder = versionFolder(source, latest);
  // Without the recursive option this throws if the folder exists, so files that already lie there
  // are not taken over.
  mkdirSync(work, { mode: 0o700 });
  const get = (name: string, limit: number, onProgress?: (bytes: number) => void) =>
    downloadFile(deps.fetch, {
      address: `${folder}/${name}`,
      file: join(work, name),
      limit,
      ...(onProgress ? { onProgress } : {}),
    });

  report(catalogText('desktop.update.downloading'));
  const list = await get(listName, mebibyte);
  // Just a 404 counts as a missing signature; any other failure goes on unchanged and keeps its
  // own text.
  const signature = await get(`${listName}.sig`, 4_096).catch(error => {
    if (error instanceof UpdateError && error.status === 404) return null;
    throw error;
  });
  // The list is verified as the bytes that came, not as decoded text, since decoding may replace
  // some of them.
  const refusal = signature ? refuseList(list.bytes, signature.bytes.toString(), deps.keys) : 'missing';
  if (refusal) {
    deps.log('update: sums signature refused', refusal, isDevelopment(latest) ? 'dev' : 'release');
    throw new UpdateError(
      catalogText(`desktop.win.update.err.${refusal === 'missing' ? 'sumsSigMissing' : 'sumsSigInvalid'}`),
    );
  }

  const own = await authenticodeOf(deps.program, deps);
  const signed = own.status === 'Valid';
  // With any other state it is open which rule applies, so the update ends here instead of
  // treating the application as unsigned.
  if (!signed && own.status !== 'NotSigned') {
    throw new UpdateError(catalogText('desktop.win.update.err.appSignature', { status: own.status }));
  }
  const wanted = pickInstaller(list.bytes.toString(), version, deps.arch, signed);
  if (!wanted) {
    const key = signed ? 'desktop.win.update.err.noSignedInstaller' : 'desktop.win.update.err.noInstaller';
    throw new UpdateError(catalogText(key, { arch: deps.arch }));
  }
  const { sha256 } = await get(wanted.name, 1_536 * mebibyte, bytes =>
    report(catalogText('desktop.win.update.downloadingMb', { mb: Math.floor(bytes / mebibyte) })),
  );
  report(catalogText('desktop.update.verifying'));
  if (sha256 !== wanted.sha256) throw new UpdateError(catalogText('desktop.update.err.hashMismatch'));
  const file = join(work, wanted.name);
  const theirs = await authenticodeOf(file, deps);
  const { status } = theirs;
  // A valid signature is not enough for a signed application: the subject must equal its own.
  if (signed && (status !== 'Valid' || theirs.subject !== own.subject)) {
    throw new UpdateError(catalogText('desktop.win.update.err.publisherMismatch', { status }));
  }
  // NotSigned gets this far only if the application is unsigned itself.
  if (status !== 'Valid' && status !== 'NotSigned') {
    throw new UpdateError(catalogText('desktop.win.update.err.badSignature', { status }));
  }
  deps.log('update: checked', version, wanted.name, own.status, status);
  return { version, file, sha256, work };
}

/** An application that is signed takes only a signed installer. */
export function pickInstaller(
  list: string,
  version: string,
  arch: string,
  signed: boolean,
): { name: string; sha256: string } | null {
  const name = `oru-windows-${version}-${arch}-setup`;
  // A line that fits gives the digest as part 1 and the name as part 2, without the star and the
  // blanks around it; others give null and are passed over.
  const lines = list.split(/\r?\n/).map(line => /^([0-9a-f]{64})[ \t]+\*?(.*?)[ \t]*$/i.exec(line));
  // The plain name is tried first, so an unsigned application prefers it when the list has both.
  for (const wanted of [`${name}.exe`, ...(signed ? [] : [`${name}-unsigned.exe`])]) {
    const digest = lines.find(parts => parts?.[2] === wanted)?.[1];
    if (digest) return { name: wanted, sha256: digest.toLowerCase() };
  }
  return null;
}
