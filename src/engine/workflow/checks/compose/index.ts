export {
  checkBodyFields,
  contractTypeOf,
  type IssueBodyRequest,
  validateIssueBody,
} from './body.ts';
export { type ComposedIssue, ComposeError, composeIssue } from './compose.ts';
export { contractCanonicalJson, contractDigest } from './digest.ts';
export { type FieldsDocument, parseFieldsDocument, writeFieldsDocument } from './fields-document.ts';
export { normalizeFieldText, trimBlankLines } from './lines.ts';
export {
  checkNoteText,
  glabFinding,
  type IssueCommandReport,
  noteCommand,
  readBackNote,
  writeCheckedNote,
} from './notes.ts';
export { prettyJson } from './pretty-json.ts';
export { quickActionLine, quickActionMessage } from './quick-actions.ts';
export {
  type IssueClient,
  type IssueReadResult,
  readIssueForAgent,
  renderIssueForAgent,
} from './read-issue.ts';
export { checkCreateState, checkRevision, checkWrittenContract, semanticRevision } from './revisions.ts';
export { type IssueField, IssueTemplate, issueTemplateFor } from './template.ts';
export { workflowValidatorNames } from './validator-names.ts';
