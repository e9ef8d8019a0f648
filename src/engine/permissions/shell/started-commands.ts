import { maskNonCode } from './powershell-scanner.ts';

/** What runs the command that its own words hold. */
export const shellLaunchers = new Set(
  `powershell pwsh cmd invoke-expression iex invoke-command icm start-process saps start start-job sajb bash sh wsl
  runas sudo env xargs forfiles wscript cscript mshta rundll32 time timeout nohup nice setsid busybox dash zsh exec eval
  command builtin`.split(/\s+/),
);

const quotes = /["'“”„‘’‚‛]/g;

/** The ways to write a command that a rule has to see through: `& "C:\Git\git.exe" "push"` is `git push`. */
export function spellingsOf(text: string): string[] {
  const command = text
    .replace(/[‘’‚‛]/g, "'")
    .replace(/[“”„]/g, '"')
    .replace(beforeCommand, '');
  const [, quoted, bare = quoted ?? '', rest = ''] =
    /^\s*(?:["']([^"']*)["']|([^\s"']+))(.*)$/s.exec(command) ?? [];
  const name = bare.replace(/^.*[\\/]/s, '').replace(/\.(?:exe|com|cmd|bat|ps1)$/i, '');
  const plain = name === '' ? command : name + rest;
  return [
    text,
    command,
    plain,
    plain.replace(quotes, ''),
    plain.replace(gitOptions, '$1').replace(quotes, ''),
  ];
}

const opening = String.raw`&\s*|\.(?:\s+|(?=["']))|(?:return|exit|throw|in|if|then|elif|else|while|until|do|!)\s+|\$\S+\s+in\s+|@(?=\w)|(?:not\s+)?exist\s+\S+\s+`;
const beforeCommand = new RegExp(String.raw`^\s*(?:${opening}|\w+=\S*\s+)+`, 'i');
const beforeAssignment = new RegExp(String.raw`^\s*(?:${opening})+`, 'i');

const gitValues = '-(?:[Cc]|-(?:git-dir|work-tree|namespace|super-prefix|config-env|attr-source))\\s';
const gitWord = String.raw`(?:"[^"]*"|'[^']*'|[^\s"'])`;
/** What stands between "git" and its subcommand. */
const gitOptions = new RegExp(
  String.raw`(?<![\w.-])(git)(?:\s+(?:${gitValues}\s*${gitWord}+|(?!${gitValues})-${gitWord}*))+(?=\s)`,
  'gi',
);

/** The command whose output a text like `$x = $y = git push` keeps. */
export function assignedCommand(written: string): string {
  const text = written.replace(beforeAssignment, '');
  if (!assignment.test(text)) return '';
  const code = maskNonCode(text);
  const [targets = ''] = /^[^=]*=(?:\s*[$[][^=]*=)*/.exec(code.includes('=') ? code : text) ?? [];
  const value = text.slice(targets.length);
  // A value that is only a string is no command.
  return /^\s*["'“”„‘’‚‛]/.test(value) ? '' : value;
}

/** Begins with a variable, a type or the rest of one, or with a key. */
const assignment = /^\s*(?:[$[\]"'.,]|[^\s=]*["'\]]|[^\s=]*\s*(?:[-+*/%]|\?\?)?=)/;

/** The commands inside `cmd /c "git push"` and the like, each as a command text of its own. */
export const startedCommands = (text: string): string[] =>
  [...new Set([text, text.replace(quotedProgram, '$1')])].flatMap(startedBy);

/** Its folder may have blanks. */
const quotedProgram = /["'][a-z]:[^"']*[\\/]([^"'\\/]+\.(?:exe|com|cmd|bat))["']/gi;

function startedBy(text: string): string[] {
  const [, name = '', rest = ''] =
    /^\s*(\S+)(.*)$/s.exec(text.replace(gitOptions, '$1').replace(quotes, '')) ?? [];
  if (/^git$/i.test(name)) return [startedByGit.exec(rest)?.[1] ?? ''];
  if (!shellLaunchers.has(name.toLowerCase())) return [];
  // To cmd a "^" only escapes.
  const words = rest.replaceAll('^', '');
  const encoded = /\s[-/]e(?:c|nc\w*)?\s+([\w+/]+=*)/i.exec(words)?.[1] ?? '';
  return [
    words.replace(/^.*?\s(?:\/[ck]\s*|-(?:l?c|co\w*)\s+)/is, ''),
    words
      .replace(/@?\(|[),]/g, ' ')
      .replace(gitOptions, '$1')
      .replace(optionValues, ' ')
      .replace(/(?<!\S)(?:[-/]\S*|\d+\w?(?!\S))/g, ' '),
    Buffer.from(encoded, 'base64').toString('utf16le'),
  ];
}

const startedByGit =
  /^\s+(?:submodule\s.*?\bforeach(?:\s+--recursive)?\s|bisect\s+run\s|rebase\s(?:.*?\s)?(?:-x|--exec[\s=]))\s*(.*)$/is;
/** `powershell -ExecutionPolicy Bypass git push` */
const optionValues = /(?<!\S)-(?:ex\w*|ep|wi?|win\w*|wo\w*|wd|if|inp\w*|of|ou\w*|verb|version)\s+\S+/gi;

const cmdlets = new Map(
  Object.entries({
    'remove-item': 'ri rm rmdir rd del erase',
    'move-item': 'mi mv move',
    'copy-item': 'cpi cp copy',
    'rename-item': 'rni ren',
    'new-item': 'ni',
    'set-content': 'sc',
    'add-content': 'ac',
    'clear-content': 'clc',
    'get-content': 'gc cat type',
    'get-childitem': 'gci ls dir',
    'invoke-webrequest': 'iwr curl wget',
    'invoke-restmethod': 'irm',
    'invoke-expression': 'iex',
    'invoke-command': 'icm',
    'start-process': 'saps start',
    'stop-process': 'spps kill',
  }).flatMap(([cmdlet, aliases]) => aliases.split(' ').map(alias => [alias, cmdlet] as const)),
);

/** Many PowerShell commands have several names: who forbids `del` means `Remove-Item` and `rm`, too. */
export function byCmdletName(text: string): string {
  return text.replace(/^[a-z]+(?![^\s:])/i, name => cmdlets.get(name.toLowerCase()) ?? name);
}

/** Programs may have such names, too ("ts-node"), but not with these verbs and nouns. */
const cmdletName =
  /^(?:add|clear|compress|convertfrom|convertto|copy|expand|export|get|import|invoke|move|new|out|read|remove|rename|select|set|sort|start|stop|tee|test|wait|where|write)-(?:acl|archive|childitem|clixml|content|csv|date|expression|file|host|item|itemproperty|job|json|location|object|output|path|process|restmethod|service|sleep|string|variable|webrequest)$/i;

/** PowerShell carries it out by itself. */
export const isCmdlet = (name: string): boolean => cmdletName.test(name) || cmdlets.has(name.toLowerCase());
