import { readFile, stat } from 'node:fs/promises';
import { resolvePath } from '../../../shared/paths.ts';
import type { PermissionChecker } from '../../permissions/checker.ts';
import { isWorkflowWrite, workflowFiles } from '../../permissions/workflow-calls.ts';
import type { ToolInput } from '../../tools/types.ts';
import { askedChanges } from '../../workflow/tools/issue/asked-changes.ts';

/** The tools read no larger contract, and GitLab takes no longer description. */
const largest = 8 * 1_048_576;

/**
 * The texts that a call would take to GitLab from files, by the files' names: a name alone says nothing about what
 * will be written. What may not be read unasked is not read for the question either.
 */
export async function namedTexts(
  tool: string,
  input: ToolInput,
  folder: string,
  checker: PermissionChecker,
): Promise<{ [path: string]: string }> {
  if (!isWorkflowWrite(tool, input)) return {};
  const paths = workflowFiles(tool, input).filter(
    path => checker.check('Read', { file_path: path }).decision === 'allow',
  );
  // Those of Issues are JSON, which programs write on one line.
  const shown = tool === 'WorkflowIssue' ? inLines : (text: string) => text;
  const texts = await Promise.all(paths.map(path => textIn(resolvePath(folder, path))));
  const named = Object.fromEntries(
    paths.flatMap((path, at) => {
      // A file called "mode" must not stand in the place of the mode.
      const name = path in input ? `./${path}` : path;
      return texts[at] === null ? [] : [[name, shown(texts[at]!)]];
    }),
  );
  if (tool !== 'WorkflowIssue') return named;
  const textOf = (name: unknown) => texts[paths.indexOf(String(name))] ?? undefined;
  const changes = askedChanges(folder, input, {
    contract: textOf(input.contract),
    fields: textOf(input.fields),
  });
  return changes === null ? named : { '바뀌는 것': changes, ...named };
}

/** Null: the tool will say itself what is wrong with it. */
async function textIn(file: string): Promise<string | null> {
  try {
    // A pipe or a device may never end.
    const found = await stat(file);
    return found.isFile() && found.size <= largest ? await readFile(file, 'utf8') : null;
  } catch {
    return null;
  }
}

function inLines(json: string): string {
  try {
    return JSON.stringify(JSON.parse(json), null, 2);
  } catch {
    return json;
  }
}
