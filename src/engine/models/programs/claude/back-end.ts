/*
 * Answers a model request through the claude program in one of two ways. A request with tools goes
 * to a pooled session, which `warmClaude` can start ahead under the same key. One without tools is
 * a single run, whose whole text is handed over at the end.
 */
import type { ClaudeLaunch, ModelCallOptions, ModelCallResult, ModelRequest } from '../../types.ts';
import { callProgram, startWhenReady, withinLimit, wrappedCliPool } from '../program-call.ts';
import { type SessionStarter, unlessAborted } from '../sessions/session-lives.ts';
import type { WrappedCliPool } from '../sessions/session-pool.ts';
import { runClaudeOnce } from './once.ts';
import { ClaudeCliSession } from './session.ts';

export type ClaudeCall = { launch: ClaudeLaunch; effort: string | null; sessions?: WrappedCliPool };

export async function callClaudeCli(
  { launch, effort, sessions }: ClaudeCall,
  request: ModelRequest,
  options: ModelCallOptions,
): Promise<ModelCallResult> {
  if (request.tools?.length) {
    const starter = claudeStarter(launch, effort);
    return callProgram({ key: claudePoolKey(launch), starter, effort, sessions }, request, options);
  }
  const { text, usage } = await withinLimit(options, async signal => {
    // Waiting for the launch to be ready counts against the limit too, and an abort ends it.
    if (launch.ready) await unlessAborted(launch.ready(), signal);
    return runClaudeOnce(launch, request, signal, effort);
  });
  if (text) options.onText?.(text);
  return {
    blocks: text ? [{ type: 'text', text }] : [],
    usage,
    finishReason: 'end_turn',
    complete: true,
  };
}

export function warmClaude(
  { launch, effort, sessions = wrappedCliPool }: ClaudeCall,
  request: ModelRequest,
): void {
  if (request.tools?.length) {
    sessions.warm(claudePoolKey(launch), request, claudeStarter(launch, effort), effort);
  }
}

/**
 * A NUL cannot occur in a path, so different parts never join into the same key. Effort is not
 * part of it and is passed beside the key.
 */
const claudePoolKey = ({ path, alias, directory }: ClaudeLaunch): string =>
  ['claude-cli', path, alias, directory ?? ''].join('\0');

const claudeStarter = (launch: ClaudeLaunch, effort: string | null): SessionStarter =>
  startWhenReady(launch.ready, request => ClaudeCliSession.start(launch, request, effort));
