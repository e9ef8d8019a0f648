/*
 * Goes through the addresses of one line of builds in order and makes a version of the first
 * answer with status 200. A 404 leads on to the next address, while any other status ends the
 * search with an UpdateError that carries it. The body is read just as far as a version could
 * need, then parsed and matched against the line that was asked.
 */
import { firstCodePoints } from '../../shared/text/code-points.ts';
import { safeOneLine } from '../../shared/text/safe-text.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { parseVersion, type Version } from '../account/version.ts';
import { askServer, lost, UpdateError } from './requests.ts';
import { latestVersionFiles, type UpdateSource } from './source.ts';
import { isDevelopment, lineName } from './versions.ts';

const maxText = 256;

/** Asks a line of builds for its latest version. */
export async function fetchLatestVersion(
  send: typeof fetch,
  source: UpdateSource,
  timeoutMs: number,
): Promise<Version> {
  // One signal spans both addresses, their redirects and the reading of the body, so the limit
  // holds for the whole question.
  const signal = AbortSignal.timeout(timeoutMs);
  for (const address of latestVersionFiles(source)) {
    const response = await askServer(send, address, signal);
    if (response.status === 200) return readVersion(await startOf(response).catch(lost), source.development);
    void response.body?.cancel().catch(() => {});
    if (response.status !== 404) {
      throw new UpdateError(
        catalogText('desktop.update.err.serverStatus', { status: response.status }),
        response.status,
      );
    }
  }
  throw new UpdateError(
    catalogText('desktop.update.err.lineMissing', { line: lineName(source.development) }),
    404,
  );
}

/** A page of any length may stand where the number should. */
async function startOf({ body }: Response): Promise<string> {
  if (!body) return '';
  const decoder = new TextDecoder();
  let text = '';
  for await (const chunk of body) {
    text += decoder.decode(chunk, { stream: true });
    // Leaving the loop cancels the rest.
    if (text.length >= maxText) break;
  }
  return text.slice(0, maxText);
}

function readVersion(text: string, development: boolean): Version {
  // A text of 256 units may have been cut by startOf, so it is refused even if it would parse.
  const version = text.length < maxText ? parseVersion(text) : null;
  if (version && isDevelopment(version) === development) return version;
  const line = lineName(development);
  const what = version
    ? catalogText('desktop.update.err.notLine', { line })
    : catalogText('desktop.update.err.notVersion');
  const trimmed = text.trim();
  // Counted in code points, so that the cut cannot split a surrogate pair.
  const start = firstCodePoints(trimmed, 40);
  // The server may have sent anything, and the user reads it.
  const shown = safeOneLine(start) + (start === trimmed ? '' : '…');
  throw new UpdateError(catalogText('desktop.update.err.versionRead', { what, shown }));
}
