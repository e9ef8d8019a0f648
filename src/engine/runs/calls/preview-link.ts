import { basename, extname, win32 } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { WebOffer } from '../../../shared/messages/run-events.ts';
import { type PlatformKind, platformKind, resolvePath } from '../../../shared/paths.ts';
import { toolDoes, writtenPath } from '../../../shared/tool-acts.ts';
import type { ToolInput } from '../../tools/types.ts';

const localServer =
  /\b(https?):\/\/(localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1\]):(\d{2,5})(?!\d)(\/[^\s"'`<>)\]]*)?/i;

/** What a finished call has made for the browser pane: a page or a part of one, or a server that it started here. */
export function previewLink(
  tool: string,
  input: ToolInput,
  result: string,
  folder: string,
  platform: PlatformKind = platformKind(),
): WebOffer | null {
  const path = writtenPath(tool, input);
  if (path !== null) return pageLink(path, folder, platform);
  if (!toolDoes(tool, 'runs commands') && tool !== 'Bash') return null;
  const url = localServerUrl(result);
  return url === null ? null : { url, label: url, file: false };
}

function pageLink(path: string, folder: string, platform: PlatformKind): WebOffer | null {
  if (!/^\.(?:html?|css|m?js|svg)$/i.test(extname(path))) return null;
  const windows = platform === 'win32';
  const file = resolvePath(folder, path, platform);
  const label = windows ? win32.basename(file) : basename(file);
  return { url: pathToFileURL(file, { windows }).href, label, file: true };
}

/** The first address of a server on this computer that a text names, in a form that a browser can open. */
export function localServerUrl(text: string): string | null {
  const [, scheme, name = '', port, path = ''] = localServer.exec(text) ?? [];
  if (!scheme || Number(port) < 1 || Number(port) > 65_535) return null;
  // These say where the server listens, not where it is reached.
  const host = name === '0.0.0.0' || name === '[::1]' ? 'localhost' : name;
  // The end of the sentence around it is no part of the address.
  const [place = ''] = /^.*[^.,;:]/.exec(path) ?? [];
  const url = `${scheme}://${host}:${port}${place}`;
  return URL.canParse(url) ? new URL(url).href : null;
}
