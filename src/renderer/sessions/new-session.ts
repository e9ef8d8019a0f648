import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { openCapText, openSessionCap } from '../../shared/open-sessions.ts';
import { stoppedText } from '../chat/obstacle.ts';
import type { PageFacts } from '../facts.ts';

/** Begins a session in a folder that the user chooses. Nobody is asked for one that nothing would come of. */
export async function beginSession(
  oru: Pick<DesktopApi, 'engine' | 'newSessionFolder'>,
  facts: PageFacts,
  refuse: (why: string) => void,
): Promise<void> {
  const obstacle = () => {
    if (facts.engine.value === 'stopped') return stoppedText;
    const open = facts.sessions.value?.filter(session => session.open) ?? [];
    return open.length >= openSessionCap ? openCapText : null;
  };
  const refused = () => {
    const why = obstacle();
    if (why !== null) refuse(why);
    return why !== null;
  };
  if (refused()) return;
  const cwd = await oru.newSessionFolder();
  if (!cwd) return;
  await started(facts.engine);
  // Either may have come while the folder was chosen.
  if (!refused()) oru.engine.request({ type: 'session.create', cwd, model: null, mode: null });
}

async function started(engine: PageFacts['engine']): Promise<void> {
  let unfollow = () => {};
  await new Promise<void>(resolve => {
    unfollow = engine.follow(state => {
      if (state !== 'starting') resolve();
    });
  });
  unfollow();
}
