import type { PageAnswers } from './bridge/page-answers.ts';
import type { Shell } from './desktop/shell.ts';

export function factAnswers(shell: Pick<Shell, 'version'>, jobObject: boolean): PageAnswers<'appInfo'> {
  return {
    appInfo: async () => ({
      version: shell.version,
      arch: process.arch,
      platform: process.platform,
      jobObject,
    }),
  };
}
