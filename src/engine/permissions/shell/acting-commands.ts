import type { PlainStep, ShellWord } from './powershell-scanner.ts';
import { shellLaunchers } from './started-commands.ts';

/** What a command does with the places it names. */
export type Touch = 'deletes' | 'writes' | 'names';

const namesOf = (list: string) => new Set(list.split(/\s+/));

const deleting = namesOf('remove-item ri rm rmdir rd del erase unlink');
const writing = namesOf(
  `move-item mi mv move copy-item cpi cp copy rename-item rni ren new-item ni mkdir md set-item si clear-item cli
  set-content sc add-content ac clear-content clc set-itemproperty sp out-file tee-object tee export-csv epcsv
  export-clixml start-transcript expand-archive compress-archive robocopy xcopy ln touch truncate install dd tar unzip
  7z rsync scp chmod chown attrib icacls`,
);
/** Their words are addresses, whatever they look like. */
const reaching = namesOf(
  `curl wget invoke-webrequest iwr invoke-restmethod irm start-bitstransfer ssh scp sftp ftp telnet nc ncat rsync ping
  nslookup resolve-dnsname test-connection test-netconnection tnc`,
);
/** After these the rest of a command means something else, or happens somewhere else. */
const changingTheRest = namesOf(
  `set-location sl cd chdir push-location pushd pop-location popd new-psdrive ndr mount set-alias sal new-alias nal
  import-alias ipal set-variable sv new-variable nv set alias unalias unset export hash source trap if then elif else fi
  while until for do done case esac`,
);

/** Two words of these say as little as one: the next names what is started, or where it goes. */
const openEnded = new RegExp(
  [
    // Behind these stands a whole command.
    '^(?:return|exit|throw) ',
    '^(?:npm|pnpm|yarn|bun) (?:exec|x|dlx|config|set)$',
    '^(?:uv|poetry|pipenv|conda|go|deno|bun) run$',
    '^docker (?:run|exec)$',
    '^git (?:config|clone|remote|submodule|bisect|rebase|difftool|mergetool|grep|filter-branch|archive|init)$',
  ].join('|'),
);
/** These throw work away in some of their forms. */
const mayThrowAway =
  /^(?:docker compose|git (?:checkout|switch|restore|reset|clean|stash|branch|push))(?: |$)/;
const nextName = String.raw` [^\s:+-][^\s:]*`;
/** The forms that keep all work. `git checkout main` restores a folder of that name where there is no such branch. */
const keepsWork = new RegExp(
  `^(?:${[
    `git checkout -b(?:${nextName})*`,
    `git switch(?: -c)?(?:${nextName})*`,
    `git push(?: -u| --set-upstream)?(?:${nextName})*`,
    `git branch(?: -[adv]| -vv| --show-current| --list)?(?:${nextName})*`,
    'git stash(?! (?:drop|clear)(?: |$)).*',
    'docker compose (?:ps|logs|stop|restart)(?: .*)?',
    `docker compose up(?: -d| --build|${nextName})*`,
  ].join('|')})$`,
  's',
);
/** With these git writes a file, starts a program or goes elsewhere. It also takes the beginning of an option. */
const openGitOption = /^(?:-o|--(?:out|upl|rece|rep|pus|e|te))/;
const readsGitConfig = /^git config (?:--global |--local )?(?:(?:--get|--list|-l)\b.*|\w[\w.-]*)$/s;

/** Behind some schemes programs take back slashes for slashes. */
const address = /:\/\/|(?:https?|wss?|ftp|file):[\\/]{2}|^[^\\/\s]+@[\w.-]+:|^\d+(?:\.\d+){3}(?:[:/]|$)/i;
/** "host:folder" is an address to git, "HEAD:folder" is none. */
const gitAddress = /^(?!HEAD:)[^\\/\s:]{2,}:/;

/** What a `.\tools\RM.exe` goes by. */
const programName = (word: string) =>
  word
    .toLowerCase()
    .replace(/^.*[\\/]/s, '')
    .replace(/\.(?:exe|com)$|(?<!\.)\.+$/, '');

export type ActingCommand = {
  touch: Touch;
  /** The words that may name a place. */
  places: ShellWord[];
  /** Its first two words do not say what it does. */
  open: boolean;
  git: boolean;
};

function isOpenEnded(name: string, words: ShellWord[]): boolean {
  const said = [name, ...words.slice(1).map(({ text }) => text)].join(' ');
  return openEnded.test(`${name} ${words[1]?.text}`) || (mayThrowAway.test(said) && !keepsWork.test(said));
}

/** What is known of a command by its words; null for one that no rule can speak for. */
export function actingCommand({ text, words }: PlainStep): ActingCommand | null {
  const [program] = words as [ShellWord];
  const name = programName(program.text);
  // "D:" is a command, and so is "cd..".
  if (name === '' || name.endsWith(':') || shellLaunchers.has(name) || changingTheRest.has(name)) return null;
  if (name === 'git') return gitCommand(text, words);
  const reaches = reaching.has(name);
  const saves = reaches && words.some(word => /^--?o/i.test(word.text));
  const isAddress = (word: ShellWord) => address.test(word.text);
  return {
    touch: deleting.has(name) ? 'deletes' : writing.has(name) || saves ? 'writes' : 'names',
    places: words.slice(1).filter(word => !reaches || !isAddress(word)),
    open: reaches || isOpenEnded(name, words) || words.some(isAddress),
    git: false,
  };
}

function gitCommand(text: string, words: ShellWord[]): ActingCommand | null {
  const subcommand = words[1]?.text ?? '';
  if (subcommand === 'config' && !readsGitConfig.test(text)) return null;
  const hasMessage = /^(?:commit|tag|stash|merge|notes)$/.test(subcommand);
  const isMessage = (at: number) => hasMessage && /^(?:-\w*m|--message)$/.test(words[at - 1]!.text);
  const places = words.filter((_, at) => at > 0 && !isMessage(at));
  const isOpen = ({ text }: ShellWord) =>
    address.test(text) || gitAddress.test(text) || openGitOption.test(text);
  return {
    touch: places.some(word => /^--out/.test(word.text)) ? 'writes' : 'names',
    places,
    open: isOpenEnded('git', words) || places.some(isOpen),
    git: true,
  };
}
