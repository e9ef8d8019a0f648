import type { PermissionMode } from '../../shared/messages/fields.ts';

/** From the mode that lets a model do least. */
const order: PermissionMode[] = ['plan', 'default', 'acceptEdits', 'auto', 'bypassPermissions'];

export const lowerMode = (one: PermissionMode, other: PermissionMode): PermissionMode =>
  order.indexOf(one) <= order.indexOf(other) ? one : other;
