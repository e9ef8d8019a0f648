/*
 * Ties a run to its folder's language servers: it reports written files to them and puts their
 * news before the next turn.
 */
import type { RunPart } from '../runs/parts.ts';
import type { FolderDiagnostics } from './folder-diagnostics.ts';

/** Hands the model what its edits have broken. */
export const diagnosticsPart = (diagnostics: FolderDiagnostics): RunPart => ({
  join: run => {
    const { id, cwd } = run.session.meta;
    const service = diagnostics.take(cwd, run.settings.lsp, run.id, id);
    return {
      fileWritten: path => service?.afterEdit(path, id),
      beforeTurn: async () => {
        const text = await service?.drain(run.abort.signal, id);
        // No service gives undefined and no news null; neither adds anything.
        return text ? { text, event: { kind: 'lsp_sent', lines: text.split('\n').length } } : null;
      },
      afterResult: () => diagnostics.release(id),
    };
  },
});
