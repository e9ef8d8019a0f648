import { join } from 'node:path';
import { settingsFileLabel, settingsUnreadableText } from '../../../node/settings/files.ts';
import { normalizeBaseUrl } from '../../../shared/addresses.ts';
import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import type { ModelGroup, OfferedModel } from '../../../shared/messages/views.ts';
import { hostClass, urlHostName } from '../../places/private-addresses.ts';
import { type EngineSettings, pickModel } from '../../settings/engine-settings.ts';
import type { ModelInfo } from '../types.ts';

/** The models the user can choose from, what is wrong with those that are missing, and what is new. */
export function modelsView(
  { settings, problems }: { settings: EngineSettings; problems: string[] },
  dataDir: string,
  notice: string | null = null,
): PageOutput<'models.rows'> {
  const file = join(dataDir, 'settings.json');
  const errors = [...problems, ...settings.modelErrors];
  const unreadable = settings.unread !== null;
  // The page shows that one as a notice of its own.
  const said = settingsUnreadableText(file);
  return {
    type: 'models.rows',
    models: settings.models.map(offered),
    defaultModel: pickModel(settings)?.id ?? null,
    mode: settings.permissionMode,
    errors: unreadable ? errors.filter(text => text !== said && text !== `모델 표: ${said}`) : errors,
    notice,
    yoloBlocked: settings.bypassDisabled,
    ...(unreadable ? { settingsUnreadable: settingsFileLabel(dataDir) } : {}),
    ...(settings.modelsAway ? { modelsAway: true } : {}),
  };
}

function offered(model: ModelInfo): OfferedModel {
  const priced = model.priceIn !== undefined || model.priceOut !== undefined;
  return {
    id: model.id,
    contextWindow: model.contextWindow ?? null,
    pricing: priced ? { in: model.priceIn ?? 0, out: model.priceOut ?? 0 } : null,
    own: model.own,
    vision: model.vision ?? null,
    group: groupOf(model),
    service: serviceOf(model),
    label: model.label ?? null,
    note: model.note ?? null,
  };
}

export function serviceOf(model: ModelInfo): string {
  const group = groupOf(model);
  if (group === 'login') return model.account ?? group;
  return group === 'own' ? normalizeBaseUrl(model.baseUrl) : group;
}

/** The name by which sessions keep who has heard them. */
export const hearerOf = (model: ModelInfo): string => privateServiceOf(model) ?? serviceOf(model);

/**
 * Who shares what is said to the model with no other service: the user's organization, or a server on his own machine
 * or network. Null for all others.
 */
export function privateServiceOf({ account, baseUrl, own, wrapper }: ModelInfo): string | null {
  if (account === 'organization') return account;
  const address = wrapper ? wrapper.base : own ? baseUrl : '';
  const isInner = hostClass(urlHostName(address) ?? '') !== 'public';
  return isInner ? new URL(address.trim()).host : null;
}

function groupOf({ cli, wrapper, own }: ModelInfo): ModelGroup {
  if (cli) return 'claude';
  if (wrapper) return wrapper.name;
  return own ? 'own' : 'login';
}
