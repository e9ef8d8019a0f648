import { recordOf, textIn } from '../../shared/loose-json.ts';
import { expandHome } from '../../shared/paths.ts';
import type { ToolInput } from '../tools/types.ts';

/** How each workflow tool says that a call only looks. */
const readings = new Map<string, (input: ToolInput) => boolean>([
  ['WorkflowShow', () => true],
  ['WorkflowPipeline', () => true],
  ['WorkflowIssue', ({ mode }) => mode === 'plan' || mode === 'read' || mode === 'close_plan'],
  ['WorkflowMR', ({ mode }) => mode === 'status' || mode === 'plan'],
  ['WorkflowSetup', ({ mode, action }) => mode === 'plan' || action === 'doctor' || action === 'status'],
  ['WorkflowNew', ({ mode }) => mode === 'plan'],
]);

export const isWorkflowReading = (tool: string, input: ToolInput): boolean =>
  readings.get(tool)?.(input) ?? false;

/** One tool does very different things: a yes to a comment must not cover closing an Issue. */
export const isWorkflowWrite = (tool: string, input: ToolInput): boolean =>
  readings.has(tool) && !isWorkflowReading(tool, input);

export const workflowWriteText = 'writes to GitLab or sets up a project; asked each time';

const fileFields = new Map([
  ['WorkflowIssue', ['fields', 'contract']],
  ['WorkflowMR', ['body_file']],
]);

/** The files whose content the call would take to GitLab, or show: as named, and without the blanks around it. */
export const workflowFiles = (tool: string, input: ToolInput): string[] =>
  (fileFields.get(tool) ?? []).flatMap(field => {
    const path = input[field];
    return typeof path === 'string' && path.trim() !== '' ? [...new Set([path, path.trim()])] : [];
  });

/** The image files that a bug report would take along. */
export function reportedImages(tool: string, { images }: ToolInput, home: string): string[] {
  if (!/^mcp__.*__bug_report$/.test(tool) || !Array.isArray(images)) return [];
  const paths = images.map(image => textIn(recordOf(image), 'path')).filter(path => path !== '');
  return paths.map(path => expandHome(path, home));
}
