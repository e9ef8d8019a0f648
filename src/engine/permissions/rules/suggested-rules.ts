import { comparablePath } from '../../../shared/paths.ts';
import { escapeUnsafe } from '../../../shared/text/safe-text.ts';
import { calledPath, toolDoes } from '../../../shared/tool-acts.ts';
import { urlHostName } from '../../places/private-addresses.ts';
import type { ToolInput } from '../../tools/types.ts';
import type { SessionFolder } from '../session-folder.ts';
import { readPlainCommand } from '../shell/powershell-scanner.ts';
import { longestRule } from '../shell/session-rule.ts';

/**
 * The rule that an approval for the whole session grants; null when none would say what it lets through. Commands have
 * their own.
 */
export function suggestedSessionRule(tool: string, input: ToolInput, folder: SessionFolder): string | null {
  if (toolDoes(tool, 'fetches')) {
    const host = urlHostName(input.url);
    return host && `${tool}(domain:${host})`;
  }
  const path = calledPath(tool, input);
  if (path === null) return tool;
  if (!folder.otherMachine(path)) {
    return toolDoes(tool, 'writes files') && !folder.holds(path) ? oneFileRule(tool, path, folder) : tool;
  }
  // One file server, not every machine; nothing for a link, whose own path says another place.
  const [share = '*', host, name] = /^[\\/]{2}([^\\/]+)[\\/]+([^\\/]+)/.exec(folder.abs(path)) ?? [];
  const plain = !/[*?]/.test(share) && escapeUnsafe(share) === share;
  return plain ? `${tool}(//${host}/${name}/**)` : null;
}

/** Null for a path that leads on through a link, and for a name that a rule would read as more than itself. */
function oneFileRule(tool: string, path: string, folder: SessionFolder): string | null {
  const file = folder.abs(path);
  const { platform } = folder;
  const real = folder.realPath(file);
  const plain = real !== null && comparablePath(real, platform) === comparablePath(file, platform);
  if (!plain || /[*?]/.test(file) || (platform === 'posix' && file.includes('\\'))) return null;
  return `${tool}(//${file.replaceAll('\\', '/').replace(/^\//, '')})`;
}

/** The rule that an "always" answer saves, still to be tested against the call; null for what is never saved. */
export function savedRule(tool: string, input: ToolInput, folder: SessionFolder): string | null {
  if (toolDoes(tool, 'writes files')) return null;
  if (toolDoes(tool, 'runs commands')) {
    const [step, ...others] = readPlainCommand(String(input.command), folder.platform) ?? [];
    const fits = step && others.length === 0 && !/[*?()]/.test(step.text) && step.text.length < longestRule;
    return fits ? `PowerShell(${step.text})` : null;
  }
  if (toolDoes(tool, 'fetches')) return savedUrlRule(tool, input.url);
  return /[*?()]/.test(tool) ? null : suggestedSessionRule(tool, input, folder);
}

function savedUrlRule(tool: string, url: unknown): string | null {
  const host = urlHostName(url);
  if (host === null || /[*?]/.test(host)) return null;
  const { protocol, username, password, port } = new URL((url as string).trim());
  if (username || password || port || !/^https?:$/.test(protocol)) return null;
  return `${tool}(${protocol}//${host}/*)`;
}
