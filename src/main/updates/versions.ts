import { catalogText } from '../../shared/texts/catalogue.ts';
import type { Version } from '../account/version.ts';

export function formatVersion({ major, minor, patch, dev }: Version): string {
  return `${major}.${minor}.${patch}${dev === null ? '' : `-dev.${dev}`}`;
}

/** A development build comes before the release of the same numbers. */
export function isOlderVersion(a: Version, b: Version): boolean {
  const numbers = ({ major, minor, patch, dev }: Version) => [
    major,
    minor,
    patch,
    dev ?? Number.POSITIVE_INFINITY,
  ];
  const theirs = numbers(b);
  const [mine, other] = numbers(a)
    .map((number, at) => [number, theirs[at]!] as const)
    .find(([own, their]) => own !== their) ?? [0, 0];
  return mine < other;
}

/** There are two lines of builds: releases, and development builds. */
export const isDevelopment = ({ dev }: Version): boolean => dev !== null;

export function worthInstalling(current: Version, latest: Version): boolean {
  return isDevelopment(current) !== isDevelopment(latest) || isOlderVersion(current, latest);
}

export const lineName = (development: boolean): string =>
  catalogText(development ? 'desktop.update.lineDev' : 'desktop.update.lineRelease');

/** What moving to the other line of builds means, for the user. */
export function lineMoveText(current: Version, latest: Version): string {
  const named = (version: Version) => `${lineName(isDevelopment(version))} ${formatVersion(version)}`;
  return [
    `${named(latest)}으로 옮깁니다 (지금 ${named(current)}).`,
    ...(isOlderVersion(latest, current)
      ? ['지금보다 낮은 버전입니다. 지금 버전에만 있는 기능은 쓸 수 없게 됩니다.']
      : []),
    isDevelopment(latest)
      ? '개발판은 시험 중인 빌드라 불안정할 수 있습니다. 앞으로는 개발판 업데이트를 받습니다.'
      : '앞으로는 정식판 업데이트만 받습니다.',
    '세션과 설정은 그대로 둡니다. 설치하면 이 앱을 바꾸고 다시 시작합니다.',
  ].join(' ');
}
