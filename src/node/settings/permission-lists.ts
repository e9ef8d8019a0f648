import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import { editSettingsFile } from './files.ts';
import { forbiddingRules } from './permission-rules.ts';

export type PermissionListName = 'allow' | 'ask' | 'deny';
export type PermissionLists = { [name in PermissionListName]: string[] };

/** Whoever forbids one thing may write its rule without a list around it. Names of tools do not begin as "none" does. */
export function listOfRules(name: PermissionListName, value: unknown): unknown {
  const isRule = name !== 'allow' && typeof value === 'string' && /^\s*(?:[A-Z]|[a-z]+_)/.test(value);
  return isRule && forbiddingRules(value).length > 0 ? [value] : value;
}

export function permissionListsOf(settings: PlainRecord | null): PermissionLists {
  const permissions = isRecord(settings?.permissions) ? settings.permissions : {};
  const texts = (name: PermissionListName) => {
    const list = listOfRules(name, permissions[name]);
    return Array.isArray(list) ? list.filter(item => typeof item === 'string') : [];
  };
  return { allow: texts('allow'), ask: texts('ask'), deny: texts('deny') };
}

/** False when the rule was there already. */
export function addPermissionRule(file: string, name: PermissionListName, rule: string): boolean {
  return editSettingsFile(file, all => {
    const { perms, items } = permissionList(file, all, name);
    if (items.includes(rule)) return false;
    perms[name] = [...items, rule];
    all.permissions = perms;
    return true;
  });
}

/** Blanks around a rule mean nothing, so they do not keep it either. */
export function removePermissionRule(file: string, name: PermissionListName, rule: string): void {
  editSettingsFile(file, all => {
    const { perms, items } = permissionList(file, all, name);
    const kept = items.filter(item => typeof item !== 'string' || item.trim() !== rule.trim());
    if (kept.length === items.length) return false;
    perms[name] = kept;
    if (kept.length === 0) delete perms[name];
    if (Object.keys(perms).length === 0) delete all.permissions;
    return true;
  });
}

/** The list as it stands, items of any kind. It fails rather than let an edit destroy what someone wrote by hand. */
function permissionList(file: string, { permissions: perms = {} }: PlainRecord, name: PermissionListName) {
  if (!isRecord(perms)) {
    throw new Error(`${file}의 permissions가 객체가 아닙니다. 파일을 직접 고치세요`);
  }
  const { [name]: found = [] } = perms;
  const items = listOfRules(name, found);
  if (!Array.isArray(items)) {
    throw new Error(`${file}의 permissions.${name}가 목록이 아닙니다. 파일을 직접 고치세요`);
  }
  return { perms, items: items as unknown[] };
}
