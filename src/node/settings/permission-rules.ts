/** One rule text, read. */
export type PermissionRule = {
  /** As given. */
  raw: string;
  tool: string;
  /** Absent for the whole tool. */
  spec?: string;
  /** Has something between its parentheses, if only "*". */
  scoped: boolean;
};

const oneRule = String.raw`[a-z_][\w*?-]*(?:\s*\((?:"[^"]*"|[^()"]|\([^()]*\))*\))?`;
/** "Read(a), Read(b)" would be the one file "a), Read(b", and so with any other sign or "또는" between them. */
const between = String.raw`(?:(?<=\))[^\w()"]*|(?<!\))\s*[,;]\s*)`;
const severalRules = new RegExp(`^${oneRule}(?:${between}${oneRule})+$`, 'is');
const eachRule = new RegExp(oneRule, 'gis');
/** Windows copies the paths of several files like that. No name of a site holds a comma. */
const severalTargets =
  /^(?:(?:Read|Write|Edit|Glob|Grep)\s*\(\s*"[^"]*"[\s,;]*"|WebFetch\s*\(\s*(?:domain:[^,;]*|[^\s"/:*?,;]+\s*)[,;])/is;
const eachTarget = /"[^"]*"|[^\s",;][^",;]*/g;

export const isSeveral = (text: string) => severalRules.test(text.trim()) || severalTargets.test(text.trim());

/** Null when the text is no rule, or more than one. */
export const parsePermissionRule = (raw: string): PermissionRule | null =>
  isSeveral(raw) ? null : parseWhole(raw);

/** What a text under deny or ask means: each of its rules. None when it cannot be read. */
export function forbiddingRules(raw: string): PermissionRule[] {
  const text = raw.trim();
  if (severalRules.test(text)) return text.match(eachRule)!.flatMap(forbiddingRules);
  const rule = parseWhole(raw);
  if (!rule?.spec || !severalTargets.test(text)) return rule ? [rule] : [];
  // Whoever lists sites writes "domain:" before the first, if at all.
  const kind = rule.spec.startsWith('"') ? '' : 'domain:';
  return rule.spec.match(eachTarget)!.map(target => {
    const spec = kind + target.trim().replace(/^domain:\s*/i, '');
    return { ...rule, raw: `${rule.tool}(${spec})`, spec };
  });
}

export function parseWhole(raw: string): PermissionRule | null {
  const [, tool, rest = ''] = /^([a-z_][\w*?-]*)\s*(.*)$/is.exec(raw.trim()) ?? [];
  if (!tool) return null;
  if (rest === '') return { raw, tool, scoped: false };
  if (!rest.startsWith('(') || !rest.endsWith(')') || rest.length < 2) return null;
  const inside = rest.slice(1, -1).trim();
  const whole = inside === '' || inside === '*';
  return { raw, tool, scoped: inside !== '', ...(whole ? {} : { spec: inside }) };
}
