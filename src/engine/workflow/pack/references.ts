const urls = /[A-Za-z][A-Za-z0-9+.-]*:\/\/[^ \t\n\f\r"'`)]*/g;
const runs = /[A-Za-z0-9_.*<>{}/-]+/g;
const documentEndings = ['.md', '.json', '.yaml', '.yml', '.py', '.sh', '.txt'];
const checkedFolders = ['product/', 'common/', '.github/'];

/** The texts of a line that name a file which has to be there. A line that gives an example names none. */
export function pathReferences(line: string): string[] {
  if (/^(?:예:|e\.g\.|Example:)/.test(line.trim().replace(/^[-* ]+/, ''))) return [];
  return (line.replace(urls, ' ').match(runs) ?? [])
    .map(run => run.replace(/(?<!\.)\.+$/, ''))
    .filter(isCheckedReference);
}

function isCheckedReference(run: string): boolean {
  if (run === '' || /[*<>{}]/.test(run) || run.startsWith('/') || run.includes('//')) return false;
  if (checkedFolders.some(folder => run.startsWith(folder))) return true;
  const name = run.replace(/\/$/, '').split('/').at(-1)!;
  return documentEndings.some(ending => name.endsWith(ending) && name.length > ending.length);
}

/** What a reference may point to: files of the pack, and what else a distribution brings. */
export class KnownPlaces {
  private readonly places = new Set<string>();
  private readonly names = new Set<string>();

  constructor(paths: Iterable<string>) {
    for (const path of paths) {
      this.places.add(path);
      this.names.add(path.slice(path.lastIndexOf('/') + 1));
      for (const folder of foldersAbove(path)) this.places.add(folder);
    }
  }

  /** `file` is the document that holds the reference. */
  resolves(reference: string, file: string): boolean {
    const bare = reference.replace(/^\.\//, '');
    if (!bare.includes('/')) return this.names.has(bare);
    const path = bare.replace(/\/$/, '');
    return [path, `.agent-workflow/${path}`, ...foldersAbove(file).map(folder => joined(folder, path))].some(
      candidate => this.places.has(candidate),
    );
  }
}

/** The nearest first. */
function foldersAbove(path: string): string[] {
  const parts = path.split('/').slice(0, -1);
  return parts.map((_, index) => parts.slice(0, parts.length - index).join('/'));
}

function joined(folder: string, path: string): string {
  const parts: string[] = [];
  for (const part of `${folder}/${path}`.split('/')) {
    if (part === '..') parts.pop();
    else if (part !== '' && part !== '.') parts.push(part);
  }
  return parts.join('/');
}
