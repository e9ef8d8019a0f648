import type { PlatformKind } from '../../../shared/paths.ts';

/** What a command looks at: the contents of files, facts about them, nothing on disk, or it changes the folder. */
export type Use = 'contents' | 'facts' | 'nothing' | 'folder';

/** A `name` has no folder in it. */
export type WordKind = 'text' | 'name' | 'path';

/** A command of PowerShell: it reads its options by their names. */
export type Cmdlet = {
  use: Use;
  /** By the option's name in lower case. */
  options: ReadonlyMap<string, WordKind | 'switch'>;
  /** What the words without an option stand for, in their order. */
  order: string[];
  /** What comes through a pipe and names files to it: any text, or only things that have a path. */
  takes: 'text' | 'things' | null;
};

/** A program of its own. */
export type Program = {
  use: Use;
  options: RegExp;
  /** The first word without an option, when it is a pattern, and the rest; absent where no such word is known. */
  first?: WordKind;
  rest?: WordKind;
};

type Spelling = {
  path?: string;
  text?: string;
  name?: string;
  switches?: string;
  order?: string;
  takes?: Cmdlet['takes'];
};

const cmdlets = new Map<string, Cmdlet>();

function cmdlet(
  names: string,
  use: Use,
  {
    path = '',
    text = '',
    name = '',
    switches = '',
    order = '',
    takes = path + name === '' ? null : 'text',
  }: Spelling,
) {
  const options = new Map<string, WordKind | 'switch'>([
    ['erroraction', 'text'],
    ['ea', 'text'],
  ]);
  const kinds = { path, text, name, switch: switches } as const;
  for (const [kind, list] of Object.entries(kinds) as [WordKind | 'switch', string][]) {
    for (const option of wordsOf(list)) options.set(option, kind);
  }
  const command: Cmdlet = { use, options, order: wordsOf(order), takes };
  for (const alias of wordsOf(names)) cmdlets.set(alias, command);
}

const wordsOf = (list: string) => list.toLowerCase().split(' ').filter(Boolean);

// Only options that change nothing but what is read or shown: none that stores a variable, opens a window, waits,
// signs in elsewhere or loads a module.
const pick = 'Include Exclude';
/** Options of the program "ls". PowerShell only says that it knows none of them, or shows the folder all the same. */
const habits = 'l a la al lh lah alh ltr';
cmdlet('get-childitem gci ls dir', 'contents', {
  path: 'Path LiteralPath Filter',
  text: `${pick} Depth Attributes`,
  switches: `Recurse r rec s Force File af Directory ad Name Hidden ah ReadOnly System ${habits}`,
  order: 'Path Filter',
});
cmdlet('get-content gc cat type', 'contents', {
  path: 'Path LiteralPath Filter',
  text: `${pick} TotalCount First Head Tail Last ReadCount Encoding`,
  switches: 'Raw Force',
  order: 'Path',
  takes: 'things',
});
cmdlet('select-string sls', 'contents', {
  path: 'Path LiteralPath',
  text: 'Pattern Include Exclude Encoding Context',
  switches: 'SimpleMatch CaseSensitive Quiet List AllMatches NotMatch',
  order: 'Pattern Path',
  takes: null,
});
cmdlet('get-item gi', 'facts', {
  path: 'Path LiteralPath Filter',
  text: pick,
  switches: 'Force',
  order: 'Path',
});
cmdlet('get-itemproperty gp', 'facts', {
  path: 'Path LiteralPath Filter',
  text: `Name ${pick}`,
  order: 'Path Name',
});
cmdlet('test-path', 'facts', {
  path: 'Path LiteralPath Filter',
  text: `PathType ${pick}`,
  switches: 'IsValid',
  order: 'Path',
});
cmdlet('resolve-path', 'facts', { path: 'Path LiteralPath', switches: 'Relative', order: 'Path' });
cmdlet('get-filehash', 'facts', { path: 'Path LiteralPath', text: 'Algorithm', order: 'Path' });
cmdlet('split-path', 'nothing', {
  path: 'Path LiteralPath',
  switches: 'Parent Leaf Qualifier NoQualifier IsAbsolute',
  order: 'Path',
});
cmdlet('join-path', 'nothing', { path: 'Path ChildPath', order: 'Path ChildPath' });
cmdlet('set-location sl cd chdir push-location pushd', 'folder', { path: 'Path LiteralPath', order: 'Path' });
cmdlet('pop-location popd', 'folder', {});
cmdlet('get-location gl pwd', 'nothing', {});
cmdlet('write-output echo write', 'nothing', {
  text: 'InputObject',
  switches: 'NoEnumerate',
  order: 'InputObject',
});
cmdlet('write-host', 'nothing', {
  text: 'Object Separator ForegroundColor BackgroundColor',
  switches: 'NoNewline',
  order: 'Object',
});
cmdlet('get-date', 'nothing', { text: 'Date Format UFormat', order: 'Date' });
cmdlet('get-command gcm', 'nothing', {
  name: 'Name',
  text: 'CommandType',
  switches: 'All Syntax',
  order: 'Name',
});
cmdlet('get-help', 'nothing', {
  name: 'Name',
  text: 'Parameter',
  switches: 'Full Detailed Examples',
  order: 'Name',
});
cmdlet('measure-object measure', 'nothing', {
  text: 'Property',
  switches: 'Line Word Character Sum Average Minimum Maximum IgnoreWhiteSpace',
  order: 'Property',
});
cmdlet('sort-object sort', 'nothing', {
  text: 'Property',
  switches: 'Descending Unique CaseSensitive',
  order: 'Property',
});
cmdlet('select-object select', 'nothing', {
  text: 'Property ExcludeProperty ExpandProperty First Last Skip Index',
  switches: 'Unique',
  order: 'Property',
});
cmdlet('group-object group', 'nothing', { text: 'Property', switches: 'NoElement', order: 'Property' });
cmdlet('format-list fl format-table ft', 'nothing', {
  text: 'Property GroupBy',
  switches: 'AutoSize Wrap HideTableHeaders Force',
  order: 'Property',
});
cmdlet('out-null', 'nothing', {});
cmdlet('out-string', 'nothing', { text: 'Width', switches: 'Stream' });
cmdlet('get-unique', 'nothing', { switches: 'AsString OnType' });
cmdlet('compare-object diff', 'nothing', {
  text: 'ReferenceObject DifferenceObject Property',
  switches: 'IncludeEqual ExcludeDifferent CaseSensitive',
  order: 'ReferenceObject DifferenceObject',
});
cmdlet('where-object where', 'nothing', {
  text: 'Property Value',
  switches: 'EQ NE GT GE LT LE Like NotLike Match NotMatch Contains NotContains In NotIn',
  order: 'Property Value',
});

const none = /(?!)/;
const programs: { [platform in PlatformKind]: { [name: string]: Program } } = {
  win32: {
    findstr: { use: 'contents', options: /^\/(?:[beilmnoprsvx]+|c:.+)$/is, first: 'text', rest: 'path' },
    tree: { use: 'contents', options: /^\/[af]$/i, rest: 'path' },
    'where.exe': { use: 'nothing', options: none, rest: 'name' },
    whoami: { use: 'nothing', options: /^\/(?:all|user|groups|priv)$/i },
    hostname: { use: 'nothing', options: none },
  },
  // Elsewhere than on Windows commands go to /bin/sh, where some of the names are programs that can write.
  posix: {
    ls: { use: 'contents', options: /^-/, rest: 'path' },
    dir: { use: 'contents', options: /^-/, rest: 'path' },
    cat: { use: 'contents', options: /^-/, rest: 'path' },
    tree: { use: 'contents', options: /^-[adfi]+$/, rest: 'path' },
    diff: { use: 'contents', options: /^-[abBiqruwy]+$/, rest: 'path' },
    sort: { use: 'contents', options: /^-[bfhnru]+$/, rest: 'path' },
    cd: { use: 'folder', options: none, rest: 'path' },
    pwd: { use: 'nothing', options: none },
    echo: { use: 'nothing', options: /^-/, rest: 'text' },
    type: { use: 'nothing', options: none, rest: 'name' },
    whoami: { use: 'nothing', options: none },
  },
};

/** The command of this name that is known to read, however its letters are written. */
export function readOnlyCommand(written: string, platform: PlatformKind): Cmdlet | Program | null {
  if (platform === 'posix') return own(programs.posix, written);
  // Letters outside ASCII may turn into ASCII ones in lower case.
  if (!/^[\w.-]+$/.test(written)) return null;
  const name = written.toLowerCase();
  return (
    cmdlets.get(name) ?? own(programs.win32, name) ?? own(programs.win32, name.replace(/\.(?:exe|com)$/, ''))
  );
}

const own = <T>(table: { [name: string]: T }, name: string): T | null =>
  Object.hasOwn(table, name) ? table[name]! : null;
