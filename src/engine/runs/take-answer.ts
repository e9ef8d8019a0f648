const fenceLine = /^ {0,3}(`{3,}|~{3,})/;
const toolTag = /<(?:function_calls?|tool_calls?|tool_use)(?![a-z0-9_-])|<invoke\s+name\s*=/i;

/** The model wrote a tool call as plain text, outside any code block or quotation. */
export function looksLikePseudoToolCall(text: string): boolean {
  let fence: string | null = null;
  const plain: string[] = [];
  for (const line of text.split('\n')) {
    const mark = fenceLine.exec(line)?.[1]?.[0] ?? null;
    if (fence !== null) {
      if (mark === fence) fence = null;
    } else if (mark !== null) {
      fence = mark;
    } else if (!/^ {0,3}>/.test(line)) {
      plain.push(line.replace(/`[^`]*`/g, ''));
    }
  }
  return toolTag.test(plain.join('\n'));
}
