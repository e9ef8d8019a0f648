/*
 * Gives each session its role, with the transcript as the lasting record and a map as a cache for
 * open sessions. Reading a session fills the cache and closing it clears the entry; a lookup tries
 * the cache before the transcript. A request to set a role is checked against the catalogue,
 * appended to the transcript and answered with a view of the role that then holds. The system text
 * takes the role up through the same lookup.
 */
import { messageOf } from '../../shared/errors.ts';
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { Answers } from '../answers.ts';
import type { SessionListener } from '../sessions/listeners.ts';
import type { Sessions } from '../sessions/sessions.ts';
import { personaOf } from '../sessions/transcript/transcript.ts';
import {
  checkPersona,
  knownPersona,
  personaCategories,
  personaChoices,
  personaListText,
  personaMessages,
  withPersona,
} from './catalogue.ts';

export type PersonasDeps = {
  sessions: Pick<Sessions, 'fromTranscript' | 'deps'>;
  emit: (output: EngineOutput) => void;
  /** A session has another role, or none any more. */
  changed: (sessionId: string) => void;
};

/** The roles that sessions have taken. Each stands in its session's transcript. */
export class Personas {
  private readonly deps: PersonasDeps;
  /** Of the open sessions: reading a long conversation again takes a while. */
  private readonly known = new Map<string, string>();

  constructor(deps: PersonasDeps) {
    this.deps = deps;
  }

  /** Empty for none, also for one that this version does not know. */
  of(sessionId: string): string {
    const known = this.known.get(sessionId);
    // An empty text is a valid entry, "no role", and must not lead to another reading; hence the
    // comparison with undefined.
    if (known !== undefined) return known;
    try {
      // The result is not cached: entries are removed on closing, so one added here for a session
      // that is not open could stay behind.
      return knownPersona(this.deps.sessions.fromTranscript(sessionId, 'persona', personaOf));
    } catch {
      // A transcript that cannot be read counts as no role, so building the system text goes on.
      return '';
    }
  }

  readonly sessions: SessionListener = {
    onRead: ({ meta }, records) => this.known.set(meta.id, knownPersona(personaOf(records))),
    onClosed: id => this.known.delete(id),
  };

  system(prompt: string, sessionId: string): string {
    return withPersona(prompt, this.of(sessionId));
  }

  readonly answers: Answers<'persona.set'> = {
    'persona.set': ({ sessionId, name: given }) => {
      // Null and blanks end up as the empty name, which asks for the list just as "list" does.
      const name = given?.trim() ?? '';
      const current = this.of(sessionId);
      const answer = (persona: string, text: string, more = {}) =>
        this.deps.emit({ type: 'persona.view', sessionId, name: persona, text, ...more });
      const isOff = name === 'off' || name === 'none';
      if (name === '' || name === 'list') {
        const lists = { choices: personaChoices(), categories: personaCategories() };
        answer(current, personaListText(current), lists);
      } else if (isOff && current === '') {
        // Nothing is written here, so switching off twice adds no second record.
        answer('', personaMessages.none);
      } else if (!isOff && checkPersona(name) !== null) {
        answer(current, personaMessages.unknown(name));
      } else {
        const next = isOff ? '' : name;
        try {
          this.write(sessionId, next);
          answer(next, isOff ? personaMessages.cleared : personaMessages.set(name));
        } catch (error) {
          // Reports the role from before the attempt, as `current` was read ahead of the write.
          answer(current, personaMessages.failed(messageOf(error)));
        }
      }
    },
  };

  /**
   * The append comes first: if it throws, the cache keeps the old role and `changed` is not
   * called. A session without a cache entry gets none here, and its next lookup reads the
   * transcript.
   */
  write(sessionId: string, name: string): void {
    this.deps.sessions.deps.store.append(sessionId, { type: 'persona', payload: { name } });
    if (this.known.has(sessionId)) this.known.set(sessionId, name);
    this.deps.changed(sessionId);
  }
}
