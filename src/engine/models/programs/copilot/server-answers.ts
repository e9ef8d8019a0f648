/*
 * Chooses a reply to each request that the program makes of its client, so that none is left
 * waiting. A few methods get a fixed result; the rest get an error, as the engine offers only
 * tools.
 */
import type { PlainRecord } from '../../../../shared/checks.ts';
import { recordOf, textOf } from '../../../../shared/loose-json.ts';

/** What the program may ask of a client that has more to offer than the engine's tools. */
const copilotRefusedMethods = [
  ...['skillProvider.', 'gitHubToken.', 'providerToken.', 'canvas.', 'sessionFs.', 'tasks.', 'workflow.'],
  ...['llmInference.', 'extensionLaunchProvider.', 'uiThread.', 'host.'],
];

/** The answer to a request of the program's own. */
export function copilotServerAnswer(method: string, params: PlainRecord): PlainRecord {
  switch (method) {
    case 'exitPlanMode.request':
      return { result: { approved: true } };
    case 'autoModeSwitch.request':
      return { result: { response: 'no' } };
    case 'hooks.invoke':
      return { result: {} };
    case 'systemMessage.transform':
      // The sections go back with the content they came with, so the system message is left as it
      // was.
      return { result: { sections: unchanged(recordOf(params.sections)) } };
    default: {
      // Matched by the start of the name: "canvas.open" gets -32603, a known but unavailable
      // feature, while "other.open" gets -32601, an unknown method.
      const isRefused =
        method === 'userInput.request' || copilotRefusedMethods.some(start => method.startsWith(start));
      if (isRefused) return { error: { code: -32_603, message: 'oru: not available' } };
      return { error: { code: -32_601, message: `Method not found: ${method}` } };
    }
  }
}

const unchanged = (sections: PlainRecord): PlainRecord =>
  Object.fromEntries(
    Object.entries(sections).map(([name, section]) => [name, { content: textOf(recordOf(section).content) }]),
  );
