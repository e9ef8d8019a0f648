import type { Question } from '../question.ts';
import { type Answer, answersOf, fails, type Plot, parsePlot } from '../steps.ts';
import { demonstrationFor, help, repeatPrompt } from './demonstrations.ts';
import { workOnGoal } from './long-work.ts';
import { type SideQuestion, sideAnswer, sideQuestionOf } from './side-questions.ts';
import { talkOf } from './talk.ts';
import { reportOutcomes } from './tool-demonstrations.ts';
import { lookAtWorkflow } from './workflow.ts';
import { playIssue } from './workflow-issue.ts';
import { workInGroup } from './workgroup.ts';

/** What a question is for: a turn of a conversation, or one of the questions asked on the side. */
export type QuestionKind = 'turn' | SideQuestion;

export const questionKind = (question: Question): QuestionKind => sideQuestionOf(question) ?? 'turn';

/** What the practice model says by itself, `attempt` being how often this very request has failed before. */
export function answerTo(question: Question, attempt: number): Answer {
  const side = sideQuestionOf(question);
  if (side) return sideAnswer(side, question);
  const talk = talkOf(question, attempt);
  // Prompts that were never answered may stand before the last one.
  const script = [...talk.prompt.matchAll(/^practice:(.+)$/gm)].at(-1)?.[1];
  if (script) {
    const plot = parsePlot(script);
    if (typeof plot === 'string') return [{ text: `The practice script cannot be played: ${plot}` }];
    const answer = nextAnswer(plot, talk.turns, attempt);
    if (answer) return answer;
  }
  if (/^(A Goal is now active|Continue working on the active Goal)/.test(talk.prompt))
    return workOnGoal(talk);
  const part = workInGroup(talk) ?? playIssue(talk, question) ?? lookAtWorkflow(talk);
  if (part) return part;
  const demonstration = demonstrationFor(talk);
  if (demonstration) return demonstration.answer(talk);
  if (talk.outcomes.length > 0) return reportOutcomes(talk);
  return talk.prompt === '' ? help(talk) : repeatPrompt(talk);
}

/** Answers given moved the plot on, and so did every failure that was answered by asking again. */
function nextAnswer(plot: Plot, turns: number, attempt: number): Answer | undefined {
  const answers = answersOf(plot);
  let next = 0;
  for (let given = 0; given < turns && next < answers.length; next++) if (!fails(answers[next]!)) given++;
  for (let again = attempt; again > 0 && next + 1 < answers.length && fails(answers[next]!); again--) next++;
  return answers[next];
}
