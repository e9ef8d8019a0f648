/** The files a setting may stand in, in merge order: a later layer wins. */
export const settingsLayers = ['user', 'project', 'local', 'managed'] as const;
export type SettingsLayer = (typeof settingsLayers)[number];

export const layerLabels: { readonly [layer in SettingsLayer]: string } = {
  user: '사용자',
  project: '프로젝트',
  local: '프로젝트 로컬',
  managed: '관리자',
};
