import { isReceivedTask, orchestratorTurnTitle } from '../../shared/text/request-fence.ts';
import type { McpServices } from '../mcp/services.ts';
import { hearerOf } from '../models/catalog/models-view.ts';
import type { ModelMessage } from '../models/types.ts';
import type { RunPart } from '../runs/parts.ts';
import { writeHandover } from './folders/handover.ts';

/** What an orchestrator may ask of others without a question to the user. */
const orchModelTools = ['orch_send', 'orch_list', 'orch_status'];

export type WorkgroupsPartDeps = {
  home: string;
  mcp: McpServices;
  /** The session is an orchestrator that others can reach. */
  leads(sessionId: string): boolean;
  isMember(sessionId: string): boolean;
};

/** Orchestrators reach each other from their runs, and leave a report for whoever goes on in their folder. */
export const workgroupsPart = ({ home, mcp, leads, isMember }: WorkgroupsPartDeps): RunPart => ({
  tools: (_folder, run) => (run && leads(run.session.meta.id) ? mcp.orchestratorTools() : []),
  join: run => {
    const { meta } = run.session;
    const { id, cwd } = meta;
    let isTurn = false;
    let isAsked = false;
    let isUnseen = false;
    const isAlone = () => isAsked || (isUnseen && isMember(id));
    return {
      // Whatever was cut off before, this is what goes on now.
      beforePrompt: ({ hidden, prompt }) => {
        delete meta.cut_off;
        isAsked = isReceivedTask(prompt);
        isUnseen = hidden === true || isAsked;
      },
      // Nobody would send a member on that works by itself.
      awaitsTasks: () => isUnseen && isMember(id),
      // What has reached nobody waits in the page.
      mustGoOn: unsent => isAlone() && !(unsent && run.turn === 1),
      beforeTurn: () => {
        isTurn ||= wasAskedForTurn(run.session.messages);
        return null;
      },
      allows: ({ name }) => leads(id) && mcp.isOrchestratorTool(name, orchModelTools),
      afterResult: ({ reason }) => {
        if (!isTurn || reason !== 'success') return;
        const onlyFor = meta.only_for ? [hearerOf(run.model)] : undefined;
        writeHandover(home, cwd, id, lastWords(run.session.messages), { onlyFor });
      },
    };
  },
});

/** Since the last answer, with the prompt or with one that has waited for its turn. */
function wasAskedForTurn(messages: readonly ModelMessage[]): boolean {
  const asked = messages.slice(messages.findLastIndex(({ role }) => role === 'assistant') + 1);
  return asked.some(({ content }) =>
    content.some(block => block.type === 'text' && block.text.startsWith(orchestratorTurnTitle)),
  );
}

function lastWords(messages: readonly ModelMessage[]): string {
  const textOf = ({ content }: ModelMessage) =>
    content
      .map(block => (block.type === 'text' ? block.text : ''))
      .join('\n')
      .trim();
  const last = messages.findLast(message => message.role === 'assistant' && textOf(message) !== '');
  return last ? textOf(last) : '';
}
