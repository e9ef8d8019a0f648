import type { RunPart } from '../runs/parts.ts';
import type { FolderDiagnostics } from './folder-diagnostics.ts';

/** Hands the model what its edits have broken. */
export const diagnosticsPart = (diagnostics: FolderDiagnostics): RunPart => ({
  join: run => {
    const folder = run.session.meta.cwd;
    const service = diagnostics.take(folder, run.settings.lsp, run.id);
    return {
      fileWritten: path => service?.afterEdit(path),
      beforeTurn: async () => {
        const text = await service?.drain(run.abort.signal);
        return text ? { text, event: { kind: 'lsp_sent', lines: text.split('\n').length } } : null;
      },
      afterResult: () => diagnostics.release(folder, run.id),
    };
  },
});
