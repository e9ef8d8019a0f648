export type WorkflowMenuItem = {
  /** The words after /workflow: one, or two with a blank between them. */
  path: string;
  label: string;
  /** More words have to come from the user. */
  needsArg?: true;
};

export const workflowMenuItems: readonly WorkflowMenuItem[] = [
  { path: 'new', label: '새 프로젝트 만들기' },
  { path: 'init', label: '이 저장소에 워크플로우 설치' },
  { path: 'doctor', label: '상태 점검' },
  { path: 'issue', label: 'Issue 초안·게시·검사' },
  { path: 'issue draft', label: '초안 만들기', needsArg: true },
  { path: 'issue publish', label: '게시', needsArg: true },
  { path: 'issue validate', label: '검사', needsArg: true },
  { path: 'mr', label: 'MR 보기·만들기·병합' },
  { path: 'mr status', label: '보기' },
  { path: 'mr create', label: '만들기', needsArg: true },
  { path: 'mr merge', label: '병합', needsArg: true },
  { path: 'pipeline', label: '파이프라인 보기' },
  { path: 'pipeline status', label: '보기' },
  { path: 'setup', label: '라벨·CI·보호·훅 설정' },
  { path: 'setup labels', label: '라벨' },
  { path: 'setup ci', label: 'CI 작업' },
  { path: 'setup protect', label: '브랜치 보호' },
  { path: 'setup hook', label: '커밋 전 검사 훅' },
  { path: 'upgrade', label: '팩 올리기' },
];

/** The first words that /workflow takes. */
export const workflowSubcommands = [
  'new',
  'init',
  'doctor',
  'status',
  'bootstrap',
  'upgrade',
  'issue',
  'mr',
  'pipeline',
  'setup',
  'list',
  'show',
  'search',
  'validate',
] as const;
export type WorkflowSubcommand = (typeof workflowSubcommands)[number];

/** The rows below a row; those of the first level without one. */
export function workflowMenuRows(level: string | null): WorkflowMenuItem[] {
  return workflowMenuItems.filter(({ path }) =>
    level === null ? !path.includes(' ') : path.startsWith(`${level} `),
  );
}

/** What a row of the last level does: it is run, or the user types on after `text`. */
export type WorkflowMenuPick = { kind: 'run'; path: string } | { kind: 'fill'; path: string; text: string };

/** What choosing a row leads to. A level of one row is no level: its row is taken at once. */
export function workflowMenuChoice(
  item: WorkflowMenuItem,
): { kind: 'level'; path: string } | WorkflowMenuPick {
  const below = workflowMenuRows(item.path);
  if (below.length > 1) return { kind: 'level', path: item.path };
  const { path, needsArg } = below[0] ?? item;
  return needsArg ? { kind: 'fill', path, text: `/workflow ${path} ` } : { kind: 'run', path };
}
