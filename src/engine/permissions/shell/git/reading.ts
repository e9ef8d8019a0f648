import type { PlatformKind } from '../../../../shared/paths.ts';
import type { ShellWord } from '../powershell-scanner.ts';
import { programSettings } from './programs.ts';

const wordsOf = (list: string) => list.split(/\s+/).filter(Boolean);

const diffOptions = `-p -u -s -w -b -z -a -M -C -R -W -S -G --patch --no-patch --stat --numstat --shortstat --dirstat
  --summary --compact-summary --raw --name-only --name-status --color --no-color --word-diff --color-words
  --ignore-all-space --ignore-space-change --ignore-space-at-eol --ignore-blank-lines --ignore-submodules --minimal
  --patience --histogram --diff-algorithm --diff-filter --find-renames --find-copies --no-renames --unified
  --inter-hunk-context --function-context --full-index --binary --text --abbrev --check --exit-code --quiet
  --no-ext-diff --no-textconv --no-prefix --relative --pickaxe-regex`;
const logOptions = `${diffOptions} -n -i -E -F -m -c --cc --oneline --graph --all --branches --tags --remotes
  --decorate --no-decorate --max-count --skip --since --after --until --before --author --committer --grep
  --all-match --invert-grep --regexp-ignore-case --merges --no-merges --first-parent --follow --reverse --date
  --relative-date --date-order --topo-order --author-date-order --abbrev-commit --no-abbrev-commit --format --pretty
  --source --left-right --cherry-pick --no-walk --full-history --simplify-by-decoration --ancestry-path`;

/**
 * The subcommands that only read, each with the options that keep it so. Written in full: git also takes the
 * beginning of an option ("--outp=file"), and a name in other letters may be an alias for any program.
 */
const subcommands = new Map(
  Object.entries({
    status: `-s -b -sb -bs -v -z -u -uno -uall -unormal --short --branch --porcelain --long --verbose --ignored
      --untracked-files --ignore-submodules --show-stash --ahead-behind --no-ahead-behind --renames --no-renames`,
    diff: `${diffOptions} --cached --staged --merge-base`,
    log: logOptions,
    show: logOptions,
    'ls-files': `-c -d -m -o -i -s -u -z -t --cached --deleted --modified --others --ignored --stage --unmerged
      --killed --exclude --exclude-standard --error-unmatch --full-name --directory --eol --abbrev`,
    'rev-parse': `-q --abbrev-ref --short --verify --quiet --show-toplevel --show-prefix --show-cdup --all --branches
      --tags --remotes --is-inside-work-tree --is-bare-repository --symbolic-full-name`,
    describe: `--all --tags --always --long --abbrev --dirty --exact-match --match --exclude --contains
      --first-parent --candidates`,
  }).map(([name, options]) => [name, new Set(wordsOf(options))]),
);

/** With one of these alone git counts or lists changes and does not look into them. */
const summaries = new Set(
  wordsOf(`-s --no-patch --stat --numstat --shortstat --dirstat --summary --compact-summary --raw --name-only
    --name-status`),
);
const looksInside = /^(?:-[pucSGU]|--(?:patch|unified|binary|cc|quiet|exit-code))$/;

export type GitReading = {
  /** The revisions and paths it names. */
  targets: string[];
  /** The settings that could make it start a program. */
  follows: string[];
};

/** What a git command looks at; null unless it is known to read only. */
export function gitReading([, ...words]: ShellWord[], platform: PlatformKind): GitReading | null {
  const [subcommand, ...rest] = words[0]?.text === '--no-pager' ? words.slice(1) : words;
  const options = subcommands.get(subcommand?.text ?? '');
  if (!options) return null;
  // /bin/sh puts file names for a pattern, and a file may be named like an option.
  const expands = ({ text, quoted }: ShellWord) => !quoted && /^[*?[]/.test(text);
  if (platform === 'posix' && rest.some(expands)) return null;
  const known = (text: string) =>
    options.has(text.replace(/^(--[a-z-]+)=.*$|^(-[SG]).+$/s, '$1$2')) || /^-(?:[nU]?\d+|-)$/.test(text);
  // Also behind "--", in case it gets lost on the way.
  const [dashed, targets] = [true, false].map(dash =>
    rest.map(({ text }) => text).filter(text => text.startsWith('-') === dash),
  ) as [string[], string[]];
  if (!dashed.every(known)) return null;
  // "HEAD://host/x" and the like are nothing that a repository holds.
  if (targets.some(target => /(?:^|[:=!])[\\/]{2}/.test(target))) return null;
  return { targets, follows: followedSettings(subcommand!.text, dashed) };
}

function followedSettings(subcommand: string, options: string[]): string[] {
  const names = options.map(option => option.replace(/^(-[a-zA-Z])\d+$|^(-[SG]).+$|=.*$/s, '$1$2'));
  const has = (...wanted: string[]) => names.some(name => wanted.includes(name));
  const { folder, patch, diff, signer } = programSettings;
  const files = [...folder, ...programSettings.files];
  const inside = names.some(name => looksInside.test(name));
  const shows = inside || !names.some(name => summaries.has(name));
  if (subcommand === 'status') return has('-v', '--verbose') ? [...files, ...patch] : files;
  if (subcommand === 'diff') {
    return [...(has('--cached', '--staged') ? [] : files), ...(shows ? [...patch, ...diff] : [])];
  }
  if (subcommand === 'log') return inside ? [...patch, ...signer] : signer;
  if (subcommand === 'show') return shows ? [...patch, ...signer] : signer;
  if (has('-m', '--modified', '--dirty')) return files;
  return has('-o', '--others', '-d', '--deleted', '--killed') ? folder : [];
}
