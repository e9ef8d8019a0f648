/*
 * Answers three members of the page's API object with facts about the app and its computer. The
 * version, environment and version line are worked out once, when factAnswers runs, while the key
 * state, the git lookup and the notices file are read at each call.
 */
import { readFile } from 'node:fs/promises';
import { release, version as systemVersion } from 'node:os';
import { join } from 'node:path';
import { findGit } from '../node/programs/git.ts';
import { buildEndpoints, institutionName, privacyPages } from './account/build-endpoints.ts';
import type { OrgKeyState } from './account/organization/org-key-store.ts';
import type { PageAnswers } from './bridge/page-answers.ts';
import { type Build, build } from './build.ts';
import type { HostDeps } from './deps.ts';

export type FactDeps = Pick<HostDeps, 'shell' | 'programFolder'> & {
  jobObject: boolean;
  unread: string[];
  orgKey(): OrgKeyState;
};

export function factAnswers({
  shell,
  programFolder,
  jobObject,
  unread,
  orgKey,
}: FactDeps): PageAnswers<'appInfo' | 'statusHost' | 'notices'> {
  const { version } = shell;
  const { arch, platform } = process;
  // A packaged shell gets an empty environment, so variables set on the computer cannot change the
  // institution's name or the privacy pages.
  const environment = shell.packaged ? {} : process.env;
  const line = versionLine(version, build, institutionName(buildEndpoints, environment));
  return {
    appInfo: async () => ({
      version,
      arch,
      platform,
      windowsBuild: platform === 'win32' ? Number(release().split('.')[2]) : null,
      jobObject,
      build: build.number,
      versionLine: line,
      privacy: privacyPages(buildEndpoints, environment, version),
      unread,
    }),
    async statusHost() {
      const key = orgKey();
      return {
        version: line,
        git: findGit(),
        system: `${systemVersion()} ${release()} (${arch})`,
        orgKeyProblem: key.kind === 'broken' ? key.why : null,
      };
    },
    notices: () =>
      readFile(join(programFolder, 'ThirdPartyNotices.txt'), 'utf8').catch(
        () => '이 빌드에는 라이선스 고지 파일이 없습니다.',
      ),
  };
}

export function versionLine(version: string, { commit, date, number }: Build, institution: string): string {
  // Empty parts and a build number that is not all digits drop out: version 1.2.0 with commit abc,
  // no date and number "dev" gives "1.2.0 (commit abc)".
  const parts = [
    commit && `commit ${commit}`,
    date,
    /^\d+$/.test(number) && `빌드 ${number}`,
    institution && `institution ${institution}`,
  ].filter(Boolean);
  return parts.length > 0 ? `${version} (${parts.join(', ')})` : version;
}
