/*
 * Plays work that goes beyond one simple reply: subagents, a background task and a goal. The
 * functions hold no state; they choose the next step from the prompt, `turns`, `outcomes` and
 * `notices` of the `Talk`. First steps go through `call`, which explains itself when a tool is not
 * offered, and results mostly end in `reportOutcomes`.
 */
import type { Answer } from '../steps.ts';
import type { Talk } from './talk.ts';
import { call, listFiles, reportOutcomes } from './tool-demonstrations.ts';

/** The prompts are demonstrations themselves: whoever works for this model asks it, too. */
const agent = (prompt: string, background: boolean) => ({
  tool: 'Agent',
  input: { subagent_name: 'general-purpose', prompt, description: prompt, run_in_background: background },
});

/**
 * Both calls go out in one answer. The subagents' prompts are phrases from the demonstration
 * table, so they lead to `listFiles` and `search`.
 */
export const twoSubagents = (talk: Talk): Answer =>
  talk.turns > 0
    ? reportOutcomes(talk)
    : call(
        talk,
        talk.say('하위 에이전트 둘에게 나눠 시킬게요.', 'Let me share this out between two subagents.'),
        agent(talk.say('파일 목록', 'list files'), false),
        agent(talk.say('TODO 검색', 'search TODO'), false),
      );

export function backgroundTask(talk: Talk): Answer {
  const [outcome] = talk.outcomes;
  // Has to come before the next test: a failed outcome is an object too, and would be announced as
  // a running task.
  if (outcome?.failed) return reportOutcomes(talk);
  if (outcome) {
    const text = talk.say(
      '작업이 따로 돌고 있어요. 그동안 다른 것을 물어봐도 됩니다. 끝난 뒤 `작업 결과`를 입력해 보세요.',
      'The task is at work by itself, and you can ask for something else meanwhile. Type `task result` when it has ended.',
    );
    return [{ text }];
  }
  const why = talk.say(
    '오래 걸리는 일은 백그라운드에 맡길게요.',
    'Let me leave the slow work to a background task.',
  );
  // The prompt picks the slow demonstration, so the task is still busy while the conversation goes
  // on.
  return call(talk, why, agent(talk.say('천천히', 'slow'), true));
}

/** The notice comes with the prompt once the task has ended. */
export function taskResult(talk: Talk): Answer {
  if (talk.notices.length > 0) {
    // With the `m` flag `^` fits at the start of each line, blank ones included, so several
    // notices stay one Markdown quotation.
    const quoted = talk.notices.join('\n\n').replace(/^/gm, '> ');
    return [{ text: `${talk.say('이런 알림을 받았어요.', 'This is what I was told.')}\n\n${quoted}` }];
  }
  // Tested before the general report, which would quote the first line of the task list instead of
  // saying that work goes on.
  if (talk.outcomes.some(({ content }) => content.includes('status=running'))) {
    const text = talk.say(
      '아직 일하고 있어요. 조금 뒤에 다시 물어봐 주세요.',
      'It is still at work. Ask me again in a moment.',
    );
    return [{ text }];
  }
  if (talk.turns > 0) return reportOutcomes(talk);
  const why = talk.say(
    '아직 알림이 없어서 작업을 살펴볼게요.',
    'There is no news yet, so let me look at the tasks.',
  );
  return call(talk, why, { tool: 'TaskControl', input: { action: 'list' } });
}

export const proposeGoal = (talk: Talk): Answer =>
  talk.turns > 0
    ? [
        {
          text: talk.say(
            '목표를 제안했어요. 승인하면 스스로 일하고, 검증이 통과해야 끝납니다.',
            'I have proposed a goal. Once you approve it I work by myself, until the judge agrees that it is reached.',
          ),
        },
      ]
    : call(talk, talk.say('목표를 하나 제안할게요.', 'Let me propose a goal.'), {
        tool: 'propose_goal',
        input: { objective: talk.say('이 폴더에 있는 파일을 모두 찾는다', 'Find every file in this folder') },
      });

/** At first only a claim, which no judge believes; then the work itself. */
export function workOnGoal(talk: Talk): Answer {
  // The opening prompt gets the empty claim. The later `Continue working` prompt goes to
  // `listFiles`, whose Glob call leaves the tool result that `verify` looks for.
  if (!talk.prompt.startsWith('A Goal')) return listFiles(talk);
  const text = talk.say(
    '다 했어요! (사실은 아직 아무것도 보지 않았어요. 검증이 그냥 넘어가지 않는지 보세요.)',
    'All done! (In truth I have not looked at anything yet. See whether the judge lets that pass.)',
  );
  return [{ text }];
}
