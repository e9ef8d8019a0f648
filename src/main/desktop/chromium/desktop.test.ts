/*
 * Checks how locale variables become language tags: which variable wins, that encodings and
 * duplicates go, and that `C` gives none.
 */
import { expect, test } from 'vitest';
import { systemLanguages } from './desktop.ts';

test.each<[NodeJS.ProcessEnv, string[]]>([
  [{ LANG: 'ko_KR.UTF-8' }, ['ko-KR']],
  [{ LANGUAGE: 'ko:en_US', LANG: 'en_US.UTF-8' }, ['ko', 'en-US']],
  [{ LC_ALL: 'en_GB', LANG: 'ko_KR.UTF-8' }, ['en-GB']],
  [{ LANG: 'C.UTF-8' }, []],
  [{}, []],
])('languages of %j', (env, languages) => {
  expect(systemLanguages(env)).toEqual(languages);
});
