/*
 * Builds the coding programs, the catalog, the list and the tab, and joins their answers into one
 * object. They need each other in a circle, so the ones built first reach the later ones through
 * callbacks.
 */
import type { EngineDeps } from '../deps.ts';
import { ModelCatalog } from './catalog/model-catalog.ts';
import { ModelList } from './catalog/model-list.ts';
import { ModelsTab } from './catalog/models-tab.ts';
import { CodingPrograms } from './programs/switches/coding-programs.ts';

/** Puts together the models that may be called, the user's coding programs among them, and what the page shows of them. */
export function makeModels(deps: EngineDeps, remoteGuard: () => boolean, settingsMended: () => void) {
  const programs: CodingPrograms = new CodingPrograms({
    ...deps,
    // `models`, `modelList` and `tab` are declared further down. These callbacks may run only
    // after that, since a call from within the constructor would throw.
    models: () => models,
    changed: () => modelList.send(),
    tab: {
      select: selected => tab.select(selected),
      tell: (error, notice) => void tab.tell(error, notice),
      redraw: () => tab.redraw(),
    },
  });
  const models: ModelCatalog = new ModelCatalog({
    ...deps,
    changed: () => modelList.send(),
    commandLineModels: () => programs.listed,
    remoteGuard,
  });
  const modelList: ModelList = new ModelList({ ...deps, settingsMended }, models);
  const tab = new ModelsTab(deps, models, programs, modelList.send);
  return {
    models,
    modelList,
    programs,
    modelAnswers: { ...modelList.answers, ...tab.answers, ...programs.answers },
  };
}
