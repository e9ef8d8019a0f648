import { posix, win32 } from 'node:path';
import { platformKind, resolvePath } from '../../../shared/paths.ts';
import { calledPath } from '../../../shared/tool-acts.ts';
import type { ToolUseBlock } from '../../models/types.ts';
import type { PermissionChecker } from '../../permissions/checker.ts';
import { storedPath } from '../../places/paths.ts';

/** The call with the name that its file has on the disk: that is the one which hooks, the card and rules must see. */
export function withStoredName(call: ToolUseBlock, checker: PermissionChecker): ToolUseBlock {
  const { cwd, platform = platformKind() } = checker.ctx;
  const given = calledPath(call.name, call.input);
  const argument = ['file_path', 'path'].find(key => call.input[key] === given);
  if (given === null || argument === undefined) return call;
  const path = resolvePath(cwd, given, platform);
  const stored = storedPath(path, platform, place => checker.otherMachine(place) === null);
  if (stored === path) return call;
  const { isAbsolute, relative } = platform === 'win32' ? win32 : posix;
  return {
    ...call,
    input: { ...call.input, [argument]: isAbsolute(given) ? stored : relative(cwd, stored) },
  };
}
