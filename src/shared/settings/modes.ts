import { isRecord } from '../checks.ts';
import { type PermissionMode, permissionModes } from '../messages/fields.ts';

/** The modes a session may begin in: never the one that asks for nothing. */
export const startModes = ['default', 'acceptEdits', 'plan', 'auto'] as const satisfies PermissionMode[];
export type StartMode = (typeof startModes)[number];

export const modeLabels: { readonly [mode in PermissionMode]: string } = {
  default: 'default mode',
  acceptEdits: 'edits mode',
  plan: 'plan mode',
  auto: 'auto mode',
  bypassPermissions: 'yolo mode',
};

const plain = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/[ \t_-]/g, '');

/** The mode that `text` names, by its name or its label, in any case and with any dashes. */
export function parseModeName(text: string): PermissionMode | null {
  const said = plain(text);
  return permissionModes.find(mode => plain(mode) === said || plain(modeLabels[mode]) === said) ?? null;
}

/** The mode a new session starts in, from whatever a settings file holds. */
export function normalizeStartMode(value: unknown): StartMode {
  const mode = typeof value === 'string' ? parseModeName(value) : null;
  return startModes.find(start => start === mode) ?? 'auto';
}

/** The first lets the agent do least. */
const fromStrictest: StartMode[] = ['plan', 'default', 'acceptEdits', 'auto'];

/** Of two values of settings files, whatever they hold. */
export function isStricterMode(mode: unknown, than: unknown): boolean {
  const [one, other] = [mode, than].map(value => fromStrictest.indexOf(normalizeStartMode(value)));
  return one! < other!;
}

/** Whether the merged settings bar yolo mode. */
export function isBypassDisabled(settings: unknown): boolean {
  if (!isRecord(settings) || !isRecord(settings.permissions)) return false;
  const value = settings.permissions.disableBypassPermissionsMode;
  return value === true || value === 'disable';
}
