import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { PlatformKind } from '../../shared/paths.ts';
import type { Answers } from '../answers.ts';
import type { ModelCatalog } from '../models/catalog/model-catalog.ts';
import { hooksView } from '../settings/settings-views.ts';
import { findBash } from './find-bash.ts';

/** Looked for once: where there is no bash now, there will be none before the next start. */
export function hookShell(platform: PlatformKind, env: NodeJS.ProcessEnv): () => string | null {
  let bash: string | null | undefined;
  return () => {
    if (bash === undefined) bash = findBash(platform, env);
    return bash;
  };
}

export const hookAnswers = (
  emit: (output: EngineOutput) => void,
  models: ModelCatalog,
  shell: () => string | null,
): Answers<'hooks.get'> => ({
  'hooks.get': ({ cwd }) => emit(hooksView(cwd, models.settings(cwd), shell())),
});
