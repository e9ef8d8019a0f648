import { existsSync, readFileSync } from 'node:fs';

/** What stands in a file beside the program, named like it with `.json`. */
export type ProgramSettings = {
  version?: string;
  /** As slow as on a day's first start: beyond its version it says nothing before this file is there. */
  waitsFor?: string;
  signedOut?: boolean;
  /** Written to the error output before the program ends, whatever it was asked. */
  broken?: string;
  /** It refuses the catalogue of models that it is given. */
  refusesCatalogue?: boolean;
  /** It reads nothing and says nothing. */
  silent?: boolean;
  /** It writes the same line for ever. */
  floods?: boolean;
  /** It never confirms that a turn was stopped. */
  deaf?: boolean;
};

/** Built into one file, the program knows its own place. */
const file = process.argv[1]!;

export function readSettings(): ProgramSettings {
  try {
    return JSON.parse(readFileSync(`${file}.json`, 'utf8'));
  } catch {
    return {};
  }
}

/** Ends as a program does that was started wrongly. */
export function refuse(problem: string): never {
  process.stderr.write(`error: ${problem}\n`);
  process.exit(1);
}

/** Begins a program: what every one of them does with its version and its troubles. */
export function begin(name: string, usual: string): ProgramSettings {
  const settings = readSettings();
  if (process.argv.includes('--version')) {
    process.stdout.write(`${name.replace('%', settings.version ?? usual)}\n`);
    process.exit(0);
  }
  const { waitsFor } = settings;
  while (waitsFor && !existsSync(waitsFor)) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10);
  if (settings.broken) refuse(settings.broken);
  if (settings.floods) flood();
  return settings;
}

/** A message of the client. One that is not as it should be ends the program, which is what strict programs do. */
// biome-ignore lint/suspicious/noExplicitAny: its members are read as they come.
export type Message = { [key: string]: any };

function flood(): void {
  const lines = 'nobody wants to know\n'.repeat(10_000);
  const more = () => {
    while (process.stdout.write(lines));
    process.stdout.once('drain', more);
  };
  more();
}
