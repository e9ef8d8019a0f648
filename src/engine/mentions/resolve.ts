import { stat } from 'node:fs/promises';
import { relative, resolve } from 'node:path';
import { isInside, type PlatformKind } from '../../shared/paths.ts';
import { isHangul, notFoundReason, readRuleReason } from '../../shared/prompt/mentions.ts';
import { otherMachine, realPathOf, storedPath } from '../places/paths.ts';
import { ignoredOf } from './ignored.ts';

export type MentionContext = {
  /** The session's folder. */
  root: string;
  platform: PlatformKind;
  /** A Read deny rule covers the path. */
  denied: (path: string) => boolean;
};

export type ResolvedMention = {
  /** The text that named it, without what only ended the sentence. */
  mentioned: string;
  real: string;
  dir: boolean;
  file: boolean;
  /** Below the root, with "/"; "." for the root itself. */
  rel: string;
};

export type Resolution = { loc: ResolvedMention; reason: null } | { loc: null; reason: string };

type Found = { kind: 'ok'; loc: ResolvedMention } | { kind: 'outside' | 'notFound' };

/** Tried only where a row of such signs begins: a long one is read once. */
const sentenceEnd = /(?<![.,;:!?)\]}'"])[.,;:!?)\]}'"]+$/;

export async function resolveMentions(context: MentionContext, mentions: string[]): Promise<Resolution[]> {
  const resolutions: Resolution[] = [];
  // One after the other: in a pasted text, thousands of words may begin with "@".
  for (const mention of mentions) resolutions.push(await resolveMention(context, mention));
  const below = resolutions.flatMap(({ loc }) => (loc && loc.rel !== '.' ? [loc] : []));
  const ignored = await ignoredOf(context.root, below);
  return resolutions.map(resolution =>
    resolution.loc && ignored.has(resolution.loc) ? { loc: null, reason: 'ignored' } : resolution,
  );
}

async function resolveMention(context: MentionContext, mention: string): Promise<Resolution> {
  const found = await findNamed(context, mention);
  if (found.kind !== 'ok') {
    return { loc: null, reason: found.kind === 'outside' ? 'outside the workspace' : notFoundReason };
  }
  const { loc } = found;
  if (context.denied(loc.real) || context.denied(resolve(context.root, loc.mentioned))) {
    return { loc: null, reason: readRuleReason };
  }
  return { loc, reason: null };
}

/** Sentences go on right behind a path: "@README.md," and "@docs/guide.md를" mean the files. */
async function findNamed(context: MentionContext, mention: string): Promise<Found> {
  let found = await resolveInWorkspace(context, mention);
  let name = mention.replace(sentenceEnd, '');
  if (found.kind !== 'ok' && name !== '' && name !== mention) found = await resolveInWorkspace(context, name);
  else name = mention;
  const points = [...name];
  while (found.kind === 'notFound' && points.length > 1 && isHangul(points.at(-1)!.codePointAt(0)!)) {
    points.pop();
    found = await resolveInWorkspace(context, points.join(''));
  }
  return found;
}

export async function resolveInWorkspace(
  { root, platform }: Omit<MentionContext, 'denied'>,
  name: string,
): Promise<Found> {
  const realRoot = realPathOf(root, platform) ?? resolve(root);
  const target = resolve(root, name);
  const inRoot = (place: string) => [root, realRoot].some(folder => isInside(folder, place, platform));
  // Another machine is not even asked whether it has the file.
  if (otherMachine(/^[\\/]{2}/.test(name) ? name : target, platform, inRoot)) return { kind: 'outside' };
  const real = realPathOf(storedPath(target, platform, inRoot), platform);
  if (real === null) return { kind: 'notFound' };
  if (!isInside(realRoot, real, platform)) return { kind: 'outside' };
  const status = await stat(real).catch(() => null);
  if (!status) return { kind: 'notFound' };
  const rel = relative(realRoot, real).replaceAll('\\', '/') || '.';
  return {
    kind: 'ok',
    loc: { mentioned: name, real, dir: status.isDirectory(), file: status.isFile(), rel },
  };
}
