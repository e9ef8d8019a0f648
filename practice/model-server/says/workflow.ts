import type { Answer } from '../steps.ts';
import type { Talk } from './talk.ts';
import { call } from './tool-demonstrations.ts';

/** The words of a /workflow line, and what the application says is to be done for it. */
const order = /^\/workflow (.*?)\n\n\(app: do this with the (Workflow\w+) tool(.*)/s;

/** Does what a /workflow line asks for as far as it is only to be looked at or planned; null for everything else. */
export function lookAtWorkflow(talk: Talk): Answer | null {
  const [, words = '', tool, how = ''] = order.exec(talk.prompt) ?? [];
  const action = / action "(\w+)"/.exec(how)?.[1];
  if (!tool || (!action && !how.startsWith(', mode "status"'))) return null;
  const [outcome] = talk.outcomes;
  if (outcome) return [{ text: `\`\`\`\n${outcome.content}\n\`\`\`` }];
  const dir = words.split(/\s+/).find(word => word.startsWith('./'));
  const agent = /\bsession_agent (\w+)/.exec(words)?.[1];
  const input = {
    ...(action ? { action, mode: 'plan' } : { mode: 'status' }),
    ...(dir ? { dir } : {}),
    ...(agent ? { session_agent: agent } : {}),
  };
  return call(talk, talk.say('볼게요.', 'Let me look.'), { tool, input });
}
