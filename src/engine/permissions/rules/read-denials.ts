import type { PlatformKind } from '../../../shared/paths.ts';
import type { ModelCatalog } from '../../models/catalog/model-catalog.ts';
import { PermissionChecker } from '../checker.ts';
import type { PermissionEdits } from './permission-edits.ts';

export type ReadDenialsFacts = {
  models: ModelCatalog;
  permissions: PermissionEdits;
  home: string;
  platform: PlatformKind;
};

/** Whether the Read deny rules of a folder and a session close a path, for whoever reads outside a run. */
export const readDenials =
  ({ models, permissions, home, platform }: ReadDenialsFacts) =>
  (folder: string, sessionId: string | null): ((path: string) => boolean) => {
    const { unread, permissions: stored } = models.settings(folder).settings;
    // Nobody knows what else they close.
    if (unread !== null) return () => true;
    const own = sessionId === null ? [] : permissions.rulesOf(sessionId).deny;
    const rules = { allow: [], ask: [], deny: [...stored.deny, ...own] };
    const checker = new PermissionChecker(rules, 'default', { cwd: folder, home, platform });
    return path => checker.readDenied(path);
  };
