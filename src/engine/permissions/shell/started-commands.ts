/** What runs the command that its own words hold. */
export const shellLaunchers = new Set(
  `powershell pwsh cmd invoke-expression iex invoke-command icm start-process saps start start-job sajb bash sh wsl
  runas sudo env xargs forfiles wscript cscript mshta rundll32 time timeout nohup nice setsid busybox dash zsh exec eval
  command builtin`.split(/\s+/),
);

const quotes = /["'“”„‘’‚‛]/g;

/** The ways to write a command that a rule has to see through: `& "C:\Git\git.exe" "push"` is `git push`. */
export function spellingsOf(text: string): string[] {
  const command = text.replace(beforeCommand, '');
  const [, quoted, bare = quoted ?? '', rest = ''] =
    /^\s*(?:["']([^"']*)["']|([^\s"']+))(.*)$/s.exec(command) ?? [];
  const name = bare.replace(/^.*[\\/]/s, '').replace(/\.(?:exe|com|cmd|bat|ps1)$/i, '');
  const plain = name === '' ? command : name + rest;
  return [text, command, plain, plain.replace(quotes, '')];
}

/** A value that is only a string is no command. */
const beforeCommand =
  /^\s*(?:&\s*|\.\s+|(?:return|if|then|elif|else|while|until|do|!)\s+|\w+=\S*\s+|\$[\w:]+\s*\+?=\s*(?!["'\s]))+/i;

/** The commands inside `cmd /c "git push"` and the like, each as a command text of its own. */
export function startedCommands(text: string): string[] {
  const [, name = '', rest = ''] = /^\s*(\S+)(.*)$/s.exec(text.replace(quotes, '')) ?? [];
  if (!shellLaunchers.has(name.toLowerCase())) return [];
  // To cmd a "^" only escapes.
  const words = rest.replaceAll('^', '');
  const encoded = /\s[-/]e(?:c|nc\w*)?\s+([\w+/]+=*)/i.exec(words)?.[1] ?? '';
  return [
    words.replace(/^.*?\s(?:\/[ck]\s*|-(?:l?c|co\w*)\s+)/is, ''),
    words.replace(/(?<!\S)(?:[-/]\S*|\d+\w?(?!\S))/g, ' ').replaceAll(',', ' '),
    Buffer.from(encoded, 'base64').toString('utf16le'),
  ];
}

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
