import { expect, test } from 'vitest';
import { hostClass, parseIPv4Literal, parseIPv6Literal, urlHostName } from './private-addresses.ts';

test.each([
  ['internal-name', ['localhost', 'build', 'nas.lan', 'x.home.arpa.', 'A.LOCAL']],
  [
    'private-ip',
    `10.0.0.1 127.1 0x7f000001 0177.0.0.1 2130706433 172.16.0.1 192.168.1.1 169.254.169.254 100.64.0.1 0.0.0.0 [::1]
    :: [fe80::1%eth0] fd00::1 ::ffff:192.168.0.1 ::ffff:a00:1 ::127.0.0.1 64:ff9b::10.0.0.1 2002:7f00:1::`.split(
      /\s+/,
    ),
  ],
  [
    'public',
    `example.com 100.128.0.1 172.32.0.1 017.0.0.1 203.0.113.9 [2001:db8::1] ::ffff:8.8.8.8 1.2.3.4.5
    local.example.com`.split(/\s+/),
  ],
])('%s', (expected, hosts) => {
  expect(hosts.map(host => [host, hostClass(host)])).toEqual(hosts.map(host => [host, expected]));
});

test('Address literals are read as browsers read them', () => {
  expect(parseIPv4Literal('17.0x1')).toEqual([17, 0, 0, 1]);
  for (const text of ['', '1..2', '256.1.1.1', '1.2.3.256', '08.0.0.1', '1.2.3.4.5']) {
    expect(parseIPv4Literal(text), text).toBeNull();
  }
  expect(parseIPv6Literal('::')).toEqual([0, 0, 0, 0, 0, 0, 0, 0]);
  expect(parseIPv6Literal('1::2.3.4.5')).toEqual([1, 0, 0, 0, 0, 0, 0x203, 0x405]);
  for (const text of ['1::2::3', '::12345', '1:2:3:4:5:6:7', '1::2:3:4:5:6:7:8', ':1', '::1.2', 'face']) {
    expect(parseIPv6Literal(text), text).toBeNull();
  }
});

test('Only the host of a real address counts', () => {
  expect([' https://A.example:8/x ', 'mailto:a@b', 'no address', 7].map(urlHostName)).toEqual([
    'a.example',
    null,
    null,
    null,
  ]);
});
