import { createHash } from 'node:crypto';
import type { Question } from './question.ts';
import { answerTo, type QuestionKind } from './says/answers.ts';
import { type Answer, answersOf, fails, type Plot, type Step } from './steps.ts';

type Scripted = Answer | ((question: Question) => Answer);
export type ScriptedPlot = (Step | Scripted)[];

/** Decides what is said: the scripted answers first, then what the practice model says by itself. */
export class Scripts {
  private readonly waiting = new Map<QuestionKind, Scripted[]>();
  /** Digests of the requests whose last answer failed, with the number of failures in a row. */
  private readonly failures = new Map<string, number>();

  add(plot: ScriptedPlot, kind: QuestionKind): void {
    const answers = this.waiting.get(kind) ?? [];
    let loose: Plot = [];
    for (const item of plot) {
      if (typeof item !== 'function') loose.push(item);
      else {
        answers.push(...answersOf(loose), item);
        loose = [];
      }
    }
    this.waiting.set(kind, [...answers, ...answersOf(loose)]);
  }

  answer(question: Question, kind: QuestionKind, body: string): Answer {
    const scripted = this.waiting.get(kind)?.shift();
    if (scripted) return typeof scripted === 'function' ? scripted(question) : scripted;
    const key = createHash('sha1').update(body).digest('base64');
    const attempt = this.failures.get(key) ?? 0;
    const answer = answerTo(question, attempt);
    if (fails(answer)) this.failures.set(key, attempt + 1);
    else this.failures.delete(key);
    return answer;
  }
}
