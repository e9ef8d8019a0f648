/*
 * Builds the handlers for prompt history, image attachment and @ mentions, all closed over one set
 * of dependencies. Apart from history.add, which only records, each handler answers by passing an
 * output to emit. Mention lookups that fail turn into empty results, so an output with the
 * requestId still goes out.
 */
import { join } from 'node:path';
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { PlatformKind } from '../../shared/paths.ts';
import type { Answers } from '../answers.ts';
import type { PrepareImage } from '../tools/types.ts';
import { attachImage } from './attach-image.ts';
import { hasAttachableMention, mentionBlocks } from './blocks.ts';
import { listMentionCandidates } from './candidates.ts';
import { InputHistory } from './history.ts';

export type MentionsDeps = {
  dataDir: string;
  home: string;
  platform: PlatformKind;
  prepareImage: PrepareImage | null;
  emit: (output: EngineOutput) => void;
  /** Where a session works; `fallback` for one that is not in memory. */
  folderOf: (sessionId: string | null, fallback: string) => string;
  readDeniedFor: (folder: string, sessionId: string | null) => (path: string) => boolean;
};

type Kinds = `history.${'add' | 'list'}` | 'image.attach' | `mentions.${'list' | 'attach'}`;

/** What the user puts into a prompt: earlier ones, files and pictures. */
export function mentionAnswers(deps: MentionsDeps): Answers<Kinds> {
  const { dataDir, home, platform, prepareImage, emit, folderOf, readDeniedFor } = deps;
  let known: InputHistory | null = null;
  // Created on first use and then shared, so history.list reads from the same object that
  // history.add records into.
  const history = () => {
    known ??= new InputHistory(join(dataDir, 'history'));
    return known;
  };
  return {
    'history.add': ({ text }) => history().record(text),
    'history.list': () => emit({ type: 'history.entries', entries: [...history().entries] }),
    'image.attach': async request => {
      // With || an empty cwd falls back to home too, which ?? would let through.
      const folder = folderOf(request.sessionId, request.cwd || home);
      const denied = readDeniedFor(folder, request.sessionId);
      emit(await attachImage(request, { folder, home, denied, prepareImage }));
    },
    'mentions.list': async ({ requestId, cwd }) => {
      const listed = await listMentionCandidates(cwd).catch(() => ({ paths: [], partial: false }));
      emit({ type: 'mentions.paths', requestId, cwd, ...listed });
    },
    'mentions.attach': async ({ requestId, sessionId, cwd, text, check }) => {
      // Mentions are resolved in the folder for which the deny check is built, so the two cannot
      // disagree about the root.
      const root = folderOf(sessionId, cwd);
      const context = { root, platform, denied: readDeniedFor(root, sessionId) };
      // The const assertion makes these arrays readonly empty tuples, so both emits below lay
      // ordinary arrays over them.
      const answer = { type: 'mentions.blocks', requestId, blocks: [], notes: [] } as const;
      // A check only tells whether something could be attached, so its blocks and notes stay
      // empty.
      if (check) {
        const attachable = await hasAttachableMention(context, text).catch(() => false);
        emit({ ...answer, blocks: [], notes: [], attachable });
        return;
      }
      const found = await mentionBlocks(context, text).catch(() => ({ blocks: [], notes: [] }));
      emit({ ...answer, ...found });
    },
  };
}
