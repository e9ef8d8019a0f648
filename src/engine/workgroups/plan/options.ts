/**
 * Separates the options of a create line from the member specs and checks that the options fit
 * together. parseWorkgroupOptions walks through the words, fills one place object and joins the
 * other words again with blanks. parseMemberSpecs later divides that text with the same wordsOf,
 * which is why quotation marks must survive here. placeProblem looks at the result only once all
 * words are read, as options may come in any order.
 */
const groupPath = /^[A-Za-z0-9][A-Za-z0-9._-]*(\/[A-Za-z0-9][A-Za-z0-9._-]*)*$/;
const agentId = /^[A-Z0-9]{4}$/;

/**
 * Each part must begin with a letter or digit, so "a/b" passes, but "a//b", "/a" and "-x" do not.
 */
export const isGroupPath = (path: string): boolean => groupPath.test(path);

/** Where the new projects of a plan go. */
export type WorkgroupOptions = {
  host: string;
  group: string;
  newGroup: string;
  agent: string;
  personal: boolean;
  /** The first project that goes there makes it. */
  newGroupMade: boolean;
};

/** Divided at blanks, except for those between quotation marks, which stay for whoever reads the word. */
export const wordsOf = (text: string): string[] => text.match(/(?:"[^"]*"|\S)+/g) ?? [];

export type ParsedOptions = { place: WorkgroupOptions; yes: boolean; rest: string } | { error: string };

/**
 * "/a/b/" becomes "a/b", and a lone "/" becomes empty, which counts as not given.
 */
const withoutSlashes = (path: string) => path.replace(/^\/+|\/+$/g, '');

/** Reads what follows "/workgroup create --back": options, and the members as they were typed. */
export function parseWorkgroupOptions(text: string): ParsedOptions {
  const place: WorkgroupOptions = {
    host: '',
    group: '',
    newGroup: '',
    agent: '',
    personal: false,
    newGroupMade: false,
  };
  // Given twice, the later value wins.
  const take: { [option: string]: (value: string) => void } = {
    '--host': value => (place.host = value),
    '--group': value => (place.group = withoutSlashes(value)),
    '--new-group': value => (place.newGroup = withoutSlashes(value)),
    '--session-agent': value => (place.agent = value),
  };
  const rest: string[] = [];
  const words = wordsOf(text);
  let yes = false;
  // Words are taken off the front because an option may use up the one behind it.
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    // Divided at the first "=": --host=a=b gives the value "a=b". Without one nothing matches, and
    // name is the whole word.
    const [, name = word, value] = /^([^=]*)=(.*)$/s.exec(word) ?? [];
    if (!word.startsWith('--')) rest.push(word);
    else if (name === '--sh') {
      const error =
        '--sh는 앱에 없습니다 — 그 스크립트는 oru CLI를 실행합니다(oru workgroup create --back). 앱에서는 같은 /workgroup create --back 줄을 입력 기록(↑)에서 다시 보냅니다';
      return { error };
    } else if (name === '--yes') yes = true;
    else if (name === '--personal') place.personal = true;
    else if (!Object.hasOwn(take, name)) {
      // Object.hasOwn keeps inherited names out, so --constructor ends up here too.
      const known = '--yes, --host, --group, --personal, --new-group, --session-agent';
      return { error: `모르는 옵션 ${word} (${known})` };
    } else {
      // An empty value is still a value: --group= does not reach for the next word. "--host --yes"
      // takes "--yes" as the host.
      const given = value ?? words.shift();
      if (given === undefined) return { error: `${name}에는 값이 필요합니다` };
      take[name]!(given);
    }
  }
  const error = placeProblem(place);
  return error ? { error } : { place, yes, rest: rest.join(' ') };
}

function placeProblem({ personal, group, newGroup, agent }: WorkgroupOptions): string | null {
  if ([personal, group, newGroup].filter(Boolean).length > 1) {
    return '--personal, --group, --new-group 중 하나만 줍니다';
  }
  const bad = [group, newGroup].find(path => path !== '' && !groupPath.test(path));
  if (bad !== undefined) return `GitLab 그룹 경로가 아닙니다: "${bad}"`;
  return agent !== '' && !agentId.test(agent)
    ? `--session-agent는 대문자·숫자 네 글자입니다(예: CD01): "${agent}"`
    : null;
}
