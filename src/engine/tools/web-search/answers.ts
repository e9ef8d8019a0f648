/*
 * Each answer ends in `send` for the folder: a get passes null, a new key passes what `setKey`
 * gave back.
 */
import type { Answers } from '../../answers.ts';
import type { WebSearch } from './web-search.ts';

export const webSearchAnswers = (webSearch: WebSearch): Answers<`webSearch.${'get' | 'setKey'}`> => ({
  'webSearch.get': ({ cwd }) => void webSearch.send(cwd, null),
  'webSearch.setKey': async ({ cwd, provider, key }) => {
    await webSearch.send(cwd, await webSearch.setKey(provider, key));
  },
});
