export type HostClass = 'public' | 'private-ip' | 'internal-name';

/** Whether a host name or address literal belongs to this computer or an inner network. */
export function hostClass(host: string): HostClass {
  const name = host.trim();
  if (name === '') return 'public';
  if (name.includes(':') || name.startsWith('[') || parseIPv4Literal(name)) {
    return isPrivateAddress(name) ? 'private-ip' : 'public';
  }
  return isInternalHostName(name) ? 'internal-name' : 'public';
}

function isInternalHostName(host: string): boolean {
  const name = host.toLowerCase().replace(/\.$/, '');
  if (name === '') return false;
  return !name.includes('.') || /\.(?:localhost|local|internal|lan|home\.arpa)$/.test(name);
}

export function isPrivateAddress(literal: string): boolean {
  const bytes = parseIPv4Literal(literal);
  if (bytes) return isPrivateIPv4(bytes);
  const groups = parseIPv6Literal(literal);
  if (!groups) return false;
  const [first] = groups as [number];
  if ((first & 0xffc0) === 0xfe80 || (first & 0xfe00) === 0xfc00) return true;
  const inner = embeddedIPv4(groups);
  return inner !== null && isPrivateIPv4(inner);
}

/** The IPv4 address that an IPv6 address stands for, wherever a gateway or the system itself would unpack one. */
function embeddedIPv4(groups: number[]): number[] | null {
  const bytes = (at: number) => groups.slice(at, at + 2).flatMap(group => [group >> 8, group & 0xff]);
  const start = groups.slice(0, 6).map(group => group.toString(16));
  if (start[0] === '2002') return bytes(1);
  const prefixes = ['0:0:0:0:0:0', '0:0:0:0:0:ffff', '64:ff9b:0:0:0:0'];
  return prefixes.includes(start.join(':')) ? bytes(6) : null;
}

function isPrivateIPv4([a, b]: readonly number[]): boolean {
  if (a === 0 || a === 10 || a === 127) return true;
  if (a === undefined || b === undefined) return false;
  if (a === 100) return b >= 64 && b <= 127;
  if (a === 172) return b >= 16 && b <= 31;
  return (a === 169 && b === 254) || (a === 192 && b === 168);
}

/** The four bytes of an address in any spelling that browsers accept ("127.1", "0x7f000001"). */
export function parseIPv4Literal(text: string): number[] | null {
  const parts = text.split('.');
  if (parts.length > 4) return null;
  const numbers: number[] = [];
  for (const part of parts) {
    const number = parseAddressNumber(part);
    if (number === null) return null;
    numbers.push(number);
  }
  const last = numbers.pop()!;
  if (numbers.some(number => number > 255) || last >= 256 ** (4 - numbers.length)) return null;
  const address = numbers.reduce((sum, number, index) => sum + number * 256 ** (3 - index), last);
  return [3, 2, 1, 0].map(power => Math.floor(address / 256 ** power) % 256);
}

const addressDigits = [
  { base: 16, form: /^0x([0-9a-f]*)$/i },
  { base: 8, form: /^0([0-7]+)$/ },
  { base: 10, form: /^(0|[1-9][0-9]*)$/ },
];

/** Decimal, hexadecimal after "0x", octal after "0". */
function parseAddressNumber(text: string): number | null {
  for (const { base, form } of addressDigits) {
    const digits = form.exec(text)?.[1];
    if (digits === undefined) continue;
    const value = digits === '' ? 0 : Number.parseInt(digits, base);
    return Number.isSafeInteger(value) ? value : null;
  }
  return null;
}

/** The eight 16-bit groups of an address, with or without brackets and zone. */
export function parseIPv6Literal(text: string): number[] | null {
  const bare = text.replace(/^\[(.*)\]$/s, '$1').replace(/%.*$/s, '');
  if (!bare.includes(':') || !/^[0-9a-f:.]+$/i.test(bare)) return null;
  const address = withoutDottedEnd(bare);
  const sides = address?.split('::') ?? [];
  if (sides.length === 0 || sides.length > 2) return null;
  const [before, after] = sides.map(groupsOf);
  if (!before) return null;
  if (sides.length === 1) return before.length === 8 ? before : null;
  if (!after || before.length + after.length > 7) return null;
  return [...before, ...new Array<number>(8 - before.length - after.length).fill(0), ...after];
}

/** "::ffff:10.0.0.1" as "::ffff:a00:1". */
function withoutDottedEnd(text: string): string | null {
  const dotted = /[^:]*\.[^:]*$/.exec(text)?.[0];
  if (dotted === undefined) return text;
  const bytes = dotted.split('.').length === 4 ? parseIPv4Literal(dotted) : null;
  if (!bytes) return null;
  const [a, b, c, d] = bytes as [number, number, number, number];
  return `${text.slice(0, -dotted.length)}${(a * 256 + b).toString(16)}:${(c * 256 + d).toString(16)}`;
}

function groupsOf(side: string): number[] | null {
  if (side === '') return [];
  const groups = side.split(':');
  return groups.every(group => /^[0-9a-f]{1,4}$/i.test(group))
    ? groups.map(group => Number.parseInt(group, 16))
    : null;
}

/** Null for whatever is no URL with a host. */
export function urlHostName(url: unknown): string | null {
  if (typeof url !== 'string' || !URL.canParse(url.trim())) return null;
  return new URL(url.trim()).hostname.toLowerCase() || null;
}
