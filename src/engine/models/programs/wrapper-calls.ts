/*
 * Calls a model through a wrapped command line program, or warms a session for it before the call.
 * Both ways derive the pool key and the starter from the launch with the same helpers, so that a
 * warmed session and a later call go by one key.
 */
import type { ModelCallOptions, ModelCallResult, ModelRequest, WrapperLaunch } from '../types.ts';
import { CodexAppServerSession } from './codex/session.ts';
import { CopilotSdkSession } from './copilot/session.ts';
import { callProgram, startWhenReady, wrappedCliPool } from './program-call.ts';
import type { SessionStarter } from './sessions/session-lives.ts';
import type { WrappedCliPool } from './sessions/session-pool.ts';

export type WrapperCall = { launch: WrapperLaunch; effort: string | null; sessions?: WrappedCliPool };

/** The model call of a program that runs a model of the user's own server. */
export const callWrappedCli = (
  { launch, effort, sessions }: WrapperCall,
  request: ModelRequest,
  options: ModelCallOptions,
): Promise<ModelCallResult> =>
  callProgram(
    { key: wrapperPoolKey(launch), starter: starterOf(launch, effort), effort, sessions },
    request,
    options,
  );

export function warmWrapperCli(
  { launch, effort, sessions = wrappedCliPool }: WrapperCall,
  request: ModelRequest,
): void {
  // A request without tools, or with an empty list of them, warms nothing.
  if (request.tools?.length) {
    sessions.warm(wrapperPoolKey(launch), request, starterOf(launch, effort), effort);
  }
}

/**
 * The NUL keeps neighbouring parts apart: joined without it, "ab" and "c" would give the same key
 * as "a" and "bc".
 */
const wrapperPoolKey = ({ name, path, base, model, directory }: WrapperLaunch): string =>
  [`${name}-cli`, path, base, model, directory ?? ''].join('\0');

const starters = { codex: CodexAppServerSession, copilot: CopilotSdkSession };

const starterOf = (launch: WrapperLaunch, effort: string | null): SessionStarter =>
  startWhenReady(launch.ready, (request, signal) =>
    starters[launch.name].start(launch, request, effort, signal),
  );
