/*
 * Words what the user is told about language servers: bad settings, a server that was switched
 * off, a missing program, and the status line. The two notices share `warningText`, whose English
 * sentence they put in brackets after the Korean one.
 */
import { LspConfigError, type LspServerConfig, parseLspSettings } from './settings.ts';

export const lspProblemText = (message: string) => `lsp 설정이 잘못되어 실행하지 않았습니다: ${message}`;

const warningText = (problem: string, language: string) =>
  `LSP 진단을 쓰지 못합니다 — lsp: ${problem} — ${language} diagnostics disabled for this session`;

export const lspOffText = (language: string, problem: string) =>
  `고친 코드의 오류 검사(${language})를 껐습니다. oru를 다시 시작하면 다시 검사합니다. (${warningText(problem, language)})`;

export function lspMissingText(language: string, command: string): string {
  const warning = warningText(`${command} not found on PATH`, language);
  const said = `${warning} (set lsp.${language}.command to point at a server)`;
  return `고친 코드의 오류 검사(${language})를 건너뜁니다. 쓰려면 ${command} 프로그램을 설치한 뒤 oru를 다시 시작하세요. (${said})`;
}

/** One line for the status report. */
export function lspStatusLine(value: unknown, running: string[], failed: string[]): string {
  let servers: Map<string, LspServerConfig>;
  try {
    servers = parseLspSettings(value);
  } catch (error) {
    // Only a mistake in the settings becomes a status text; any other error is passed on to the
    // caller.
    if (error instanceof LspConfigError) return lspProblemText(error.message);
    throw error;
  }
  if (servers.size === 0) return '꺼짐 (lsp: false)';
  // The lookup cannot miss, since the ids are the map's own keys.
  const languages = [...servers.keys()].sort().map(id => `${id}(${servers.get(id)!.command})`);
  const parts = [`켜짐 · ${languages.join(', ')}`];
  if (running.length > 0) parts.push(`실행 중: ${running.join(', ')}`);
  if (failed.length > 0) parts.push(`이 세션에서 끔: ${failed.join(', ')}`);
  return parts.join(' · ');
}
