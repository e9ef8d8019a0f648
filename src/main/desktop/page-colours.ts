import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The rule in which the page's style sheet names its colours and measures; empty when there is none. */
export function pageColours(pageFolder: string): string {
  try {
    const sheet = readFileSync(join(pageFolder, 'page.css'), 'utf8');
    return /:root\s*\{[^{}]*--ground:[^{}]*\}/.exec(sheet)?.[0] ?? '';
  } catch {
    return '';
  }
}

/** What lies behind everything on the page. */
export function groundOf(colours: string): string {
  return /--ground:\s*(#[0-9a-f]{6})/i.exec(colours)?.[1] ?? '#000000';
}
