import {
  forbiddingRules,
  isSeveral,
  type PermissionRule,
  parseWhole,
} from '../../../node/settings/permission-rules.ts';
import { comparablePath, type PlatformKind, resolvePath } from '../../../shared/paths.ts';
import { calledPath, type ToolAct, toolDoes } from '../../../shared/tool-acts.ts';
import { globMatcher, wildcardMatches } from '../../places/globs.ts';
import { pathPattern, pathPatternMatches } from '../../places/path-rules.ts';
import { urlHostName } from '../../places/private-addresses.ts';
import type { PermissionRules } from '../../settings/engine-settings.ts';
import type { ToolInput } from '../../tools/types.ts';
import { shellRuleCovers } from '../shell/rules.ts';
import { closedSpellings, isDevicePath, spellings } from './protected-names.ts';

export type RuleList = keyof PermissionRules;

/** Those that keep a run from beginning. Where several in one text allow nothing, no harm is done. */
export function invalidPermissionRules({ allow, ask, deny }: PermissionRules): string[] {
  const unread = allow.filter(text => !parseWhole(text));
  return [...unread, ...[...ask, ...deny].filter(text => forbiddingRules(text).length === 0)];
}

const joined =
  /^(?:(?:Read|Write|Edit|Glob|Grep)\s*\([^"{]*(?:[*/\\]|\.[a-z]\w{0,9})|PowerShell\s*\(.*:\*)\s*[,;]/is;

/** "a.txt, b.txt" would be the name of one file, and "rm:*, del:*" the beginning of one command. In quotes it may be. */
export const joinsTargets = (text: string): boolean => joined.test(text.trim());

/** Those under deny and ask that protect nothing, as whoever has written them does not know. */
export const idlePermissionRules = ({ ask, deny }: PermissionRules): string[] =>
  [...ask, ...deny].filter(text => forbiddingRules(text).some(({ raw }) => joinsTargets(raw)));

export function invalidRuleMessage(text: string): string {
  const wanted = isSeveral(text) || joinsTargets(text) ? '한 번에 하나씩' : '도구 이름, 또는 도구(대상) 꼴';
  return `잘못된 권한 규칙입니다: "${text}" (${wanted})`;
}

const isMcp = (name: string) => name.startsWith('mcp__');

/** `mcp__server` covers every tool of that server. */
export function mcpRuleMatches(ruleTool: string, tool: string): boolean {
  const wanted = ruleTool.slice('mcp__'.length);
  const name = tool.slice('mcp__'.length);
  return name === wanted || name.startsWith(`${wanted}__`) || wildcardMatches(wanted, name);
}

/** A deny or ask rule for one of these speaks of every tool that does the same. */
const families: { [tool: string]: ToolAct[] } = {
  Read: ['reads files', 'writes files'],
  Edit: ['writes files'],
  PowerShell: ['runs commands'],
  WebFetch: ['fetches'],
};

export type RulePlace = {
  cwd: string;
  home: string;
  platform: PlatformKind;
  /** Null when it cannot be worked out. */
  realPath: (path: string) => string | null;
};

export function ruleMatches(
  rule: PermissionRule,
  tool: string,
  input: ToolInput,
  list: RuleList,
  place: RulePlace,
): boolean {
  if (isMcp(tool) || isMcp(rule.tool)) {
    return isMcp(tool) && isMcp(rule.tool) && !rule.scoped && mcpRuleMatches(rule.tool, tool);
  }
  const related =
    list !== 'allow' &&
    Object.hasOwn(families, rule.tool) &&
    families[rule.tool]!.some(act => toolDoes(tool, act));
  if (rule.tool !== tool && !related) return false;
  const { spec } = rule;
  if (spec === undefined) return true;
  if (toolDoes(tool, 'runs commands'))
    return shellRuleCovers(spec, text(input.command), list, place.platform);
  if (toolDoes(tool, 'fetches')) return urlRuleMatches(spec, text(input.url), list);
  const path = calledPath(tool, input);
  return path !== null && pathRuleMatches(spec, resolvePath(place.cwd, path, place.platform), list, place);
}

const text = (value: unknown) => (typeof value === 'string' ? value : '');

/** Links and other spellings lead neither around a deny or ask rule nor into an allow rule. */
function pathRuleMatches(spec: string, path: string, list: RuleList, place: RulePlace): boolean {
  const allows = list === 'allow';
  if (!allows && isDevicePath(path, place.platform)) return true;
  const patterns = rulePatterns(spec, list, place);
  const formsOf = allows ? spellings : closedSpellings;
  const forms = [path, place.realPath(path) ?? path].flatMap(form => formsOf(form, place.platform));
  const matches = (form: string) =>
    patterns.some(pattern => pathPatternMatches(pattern, form, place.platform));
  return allows ? forms.every(matches) : forms.some(matches);
}

/** The rule's path as written and as it really lies: the folder itself may be reached through a link. */
export function rulePatterns(given: string, list: RuleList, place: RulePlace): string[] {
  const { cwd, home, platform, realPath } = place;
  // Windows copies a path in quotes.
  const spec = given.replace(/^"(.*)"$/s, '$1');
  const written = pathPattern(spec, cwd, home, platform);
  if (list === 'allow') {
    return [written, pathPattern(spec, realPath(cwd) ?? cwd, realPath(home) ?? home, platform)];
  }
  // What a deny or ask rule names stays closed under its other name, too.
  const [fixed] = /^[^*?]*(?=\/)/.exec(written) ?? [''];
  const named = /[*?]/.test(written) ? fixed : written;
  const real = named === '' ? null : realPath(named);
  return real === null ? [written] : [written, comparablePath(real, platform) + written.slice(named.length)];
}

function urlRuleMatches(spec: string, url: string, list: RuleList): boolean {
  if (url === '') return false;
  const host = urlHostName(url);
  // Who forbids a site means all of it.
  const closed = list === 'allow' || host === null ? null : siteOf(spec);
  if (closed !== null) return wildcardMatches(`*.${closed}`, `.${withoutDot(host!)}`);
  if (spec.startsWith('domain:')) {
    const wanted = spec.slice('domain:'.length).trim().toLowerCase();
    return host !== null && withoutDot(host) === withoutDot(wanted);
  }
  const forms = [url, ...addressesOf(url)];
  if (list !== 'allow') {
    const matches = globMatcher(anyText(spec), true);
    return forms.some(matches);
  }
  // In an allow rule a "*" in the host part stays there: it must not reach into another host's path.
  const [, site = '', page = ''] = /^([^/]*\/\/[^/]*)?(.*)$/s.exec(spec)!;
  const ownHost = page === '' ? site.replace(/\*$/, '**') : site;
  return forms.every(globMatcher(ownHost + anyText(page), true));
}

/** The host that "domain:한글.kr" or a bare "a.example" names, as addresses have it. */
function siteOf(spec: string): string | null {
  const [, named] = /^(?:domain:\s*(?:\w+:\/\/)?|(?=[^/:*?]+$))(?:\*?\.)?(.*)$/is.exec(spec) ?? [];
  return named === undefined ? null : withoutDot(urlHostName(`https://${named}`) ?? named);
}

/** The address as it will be used, and without a user name, which leads to the same page. */
function addressesOf(url: string): string[] {
  if (!URL.canParse(url.trim())) return [];
  const address = new URL(url.trim());
  const { href } = address;
  address.username = '';
  address.password = '';
  return [href, address.href];
}

const anyText = (pattern: string) => pattern.replace(/\*+/g, '**');
const withoutDot = (host: string) => host.replace(/\.$/, '');
