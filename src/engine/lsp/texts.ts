import { LspConfigError, type LspServerConfig, parseLspSettings } from './settings.ts';

export const lspProblemText = (message: string) => `lsp 설정이 잘못되어 실행하지 않았습니다: ${message}`;
export const lspWarningText = (warning: string) => `LSP 진단을 쓰지 못합니다 — ${warning}`;

/** One line for the status report. */
export function lspStatusLine(value: unknown, running: string[], failed: string[]): string {
  let servers: Map<string, LspServerConfig>;
  try {
    servers = parseLspSettings(value);
  } catch (error) {
    if (error instanceof LspConfigError) return lspProblemText(error.message);
    throw error;
  }
  if (servers.size === 0) return '꺼짐 (lsp: false)';
  const languages = [...servers.keys()].sort().map(id => `${id}(${servers.get(id)!.command})`);
  const parts = [`켜짐 · ${languages.join(', ')}`];
  if (running.length > 0) parts.push(`실행 중: ${running.join(', ')}`);
  if (failed.length > 0) parts.push(`이 세션에서 끔: ${failed.join(', ')}`);
  return parts.join(' · ');
}
