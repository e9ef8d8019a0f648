/*
 * Answers the three permission requests of a session by emitting one output for each. Viewing and
 * editing share the same edits object, while counting goes through the stored sessions and their
 * transcripts.
 */
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { Answers } from '../answers.ts';
import { transcriptRecords } from '../context/memory/transcript-stream.ts';
import type { SessionStore } from '../sessions/store.ts';
import { permissionCounts } from './permission-counts.ts';
import type { PermissionEdits } from './rules/permission-edits.ts';

export const permissionAnswers = (
  emit: (output: EngineOutput) => void,
  edits: PermissionEdits,
  store: SessionStore,
): Answers<`permissions.${'get' | 'edit' | 'count'}`> => ({
  'permissions.get': ({ sessionId }) => emit(edits.view(sessionId, null)),
  'permissions.edit': request => {
    // The edit runs before the view is built, and its result goes into that view.
    const problem = edits.edit(request);
    emit(edits.view(request.sessionId, problem));
  },
  'permissions.count': async ({ sessionId, all }) => {
    // Passed as functions, so sessions are listed and transcripts opened only when called for.
    const deps = {
      sessionIds: () => store.list().map(({ id }) => id),
      records: (id: string) => transcriptRecords(store.transcriptFile(id)),
    };
    emit(await permissionCounts(sessionId, all, deps));
  },
});
