/*
 * Turns a tool call into one setup action and gives its report back as text. The action is settled
 * first; status and doctor then go to a reading branch that needs no mode, while the others pass
 * the checks of mode and confirm before the action table runs them. The folder is resolved only
 * after these checks. The pack and the install address travel with the input in one Call, and the
 * environment factories come separately, so that tests can replace single ones. Whatever an action
 * throws leaves as a ToolError that begins with "workflowsetup:".
 */
import { messageOf, ToolError } from '../../../../shared/errors.ts';
import { textIn } from '../../../../shared/loose-json.ts';
import { booleanArg, stringArg } from '../../../tools/arguments.ts';
import type { ToolContext, ToolDefinition, ToolInput } from '../../../tools/types.ts';
import { bootstrapInputs } from '../../checks/gate/inputs.ts';
import { goJsonQuote } from '../../checks/json/quote.ts';
import { GlabError } from '../../gitlab/errors.ts';
import type { WorkflowPack } from '../../pack/pack.ts';
import { runBootstrap } from '../bootstrap/run.ts';
import { runSetupCi } from '../ci/setup.ts';
import { doctorText, runDoctor } from '../doctor/doctor.ts';
import { workflowStatusView } from '../doctor/status.ts';
import { resolveWorkflowDir } from '../folder.ts';
import { runInit } from '../init/run.ts';
import { runSetupLabels } from '../labels/setup.ts';
import { runSetupProtect } from '../protect/setup.ts';
import { runUpgrade } from '../upgrade/run.ts';
import {
  makeBootstrapEnv,
  makeDoctorEnv,
  makeInitEnv,
  makeLabelsEnv,
  makeProtectEnv,
  makeUpgradeEnv,
} from './env.ts';
import {
  bootstrapReportText,
  ciReportText,
  initReportText,
  labelsReportText,
  protectReportText,
  type SetupMode,
  upgradeReportText,
} from './result-texts.ts';
import { type SetupAction, setupActions, setupDescription, setupParameters } from './schema.ts';

/**
 * ci and status have no factory: they need only facts of the pack, which are put together where
 * they are used. The type Environments is taken from this object, so a replacement must fit the
 * factory it stands in for.
 */
const environments = {
  init: makeInitEnv,
  labels: makeLabelsEnv,
  protect: makeProtectEnv,
  bootstrap: makeBootstrapEnv,
  upgrade: makeUpgradeEnv,
  doctor: makeDoctorEnv,
};

/**
 * Holds checked values: mode is plan or apply, and dir is what resolveWorkflowDir gave. For status
 * and doctor the mode is set to plan, whether or not the caller named it.
 */
type Call = {
  input: ToolInput;
  signal: AbortSignal;
  dir: string;
  mode: SetupMode;
  pack: WorkflowPack;
  /** Where CI installs the application from; empty when nobody offers it. */
  installBase: string;
};
type Environments = typeof environments;

/** Sets up and maintains a workflow project; a test may hand in environments of its own. */
export const workflowSetupTool = (
  pack: WorkflowPack,
  made: Partial<Environments> = {},
  installBase: (context: ToolContext) => string = () => '',
): ToolDefinition => ({
  name: 'WorkflowSetup',
  description: setupDescription,
  parameters: setupParameters,
  parallelSafe: false,
  // trimEnd removes the blank that an empty mode leaves, as in "WorkflowSetup status".
  summary: input => `WorkflowSetup ${textIn(input, 'action')} ${textIn(input, 'mode')}`.trimEnd(),
  // The install address is asked for on each call, with that call's context. The factories handed
  // in are spread last, so they win over the defaults.
  run: (input, context) =>
    run(input, context, { pack, installBase: installBase(context) }, { ...environments, ...made }),
});

async function run(
  input: ToolInput,
  { cwd, signal }: ToolContext,
  build: Pick<Call, 'pack' | 'installBase'>,
  make: Environments,
): Promise<string> {
  const named = stringArg(input, 'action') ?? '';
  const mode = stringArg(input, 'mode') ?? '';
  // find gives the matching element with its literal type, so no cast is needed afterwards. A
  // missing action has become '' by now, matches nothing and is refused as unknown.
  const action = setupActions.find(action => action === named);
  if (!action) {
    throw refusal(
      `unknown action ${goJsonQuote(named)} (want init, ci, labels, protect, bootstrap, upgrade, doctor or status)`,
    );
  }
  // A function, so that the folder is looked up only once the arguments are accepted. An apply
  // with dir '..' and no confirm is thus refused for the missing yes, not for the folder.
  const folder = () => resolveWorkflowDir(cwd, stringArg(input, 'dir') ?? '');
  if (action === 'status' || action === 'doctor') {
    // plan is accepted because it promises the same: nothing is written. Apply is refused and not
    // quietly treated as reading.
    if (mode !== '' && mode !== 'plan') throw refusal(`${action} only reads — leave mode out (or use plan)`);
    const dir = folder();
    return read(action, { input, signal, dir, mode: 'plan', ...build }, make).catch(error => {
      throw refusal(`${action}: ${problemOf(error)}`, error);
    });
  }
  if (mode !== 'plan' && mode !== 'apply') {
    throw refusal(`unknown mode ${goJsonQuote(mode)} (want plan or apply)`);
  }
  // Only apply asks for confirm; a plan goes through whatever its value is.
  if (!booleanArg(input, 'confirm') && mode === 'apply') {
    throw refusal(
      'apply needs the user\'s explicit yes in the conversation. Show the plan (mode "plan") and ask; call with confirm:true only after that.',
    );
  }
  const dir = folder();
  // The methods in the table are async, so even an error thrown before their first await, such as
  // one from a factory, arrives in this catch.
  return actions[action]({ input, signal, dir, mode, ...build }, make).catch(error => {
    // A ToolError already has its final wording and is passed on as it is. Wrapping it again would
    // put the prefix into the message twice.
    throw error instanceof ToolError ? error : refusal(`${action} ${mode}: ${problemOf(error)}`, error);
  });
}

const refusal = (text: string, cause?: unknown) => new ToolError(`workflowsetup: ${text}`, { cause });

/**
 * A GlabError is told by its summary, or by its code when the summary is empty.
 */
const problemOf = (error: unknown) =>
  error instanceof GlabError ? error.summary || error.code : messageOf(error);

async function read(
  action: 'status' | 'doctor',
  { input, signal, dir, pack, installBase }: Call,
  make: Environments,
): Promise<string> {
  if (action === 'doctor') {
    const report = await runDoctor({ ...make.doctor(dir, signal, pack), installBase }, dir);
    return `doctor: ${report.status}\n${doctorText(report)}`;
  }
  const verbose = booleanArg(input, 'verbose') === true;
  const { name, version, distributionDigest, packDigest } = pack;
  // inputs is a function, so the pack's bootstrap inputs are worked out only if the status view
  // asks for them.
  const facts = { name, version, distributionDigest, packDigest, inputs: () => bootstrapInputs(pack) };
  const { bootstrap, text } = await workflowStatusView(facts, dir, verbose);
  return `status: ${bootstrap.state}\n${text.trimEnd()}`;
}

/** Nothing has begun yet when there is none. */
function environmentOf<T>(make: () => T): T {
  try {
    return make();
  } catch (error) {
    // Becoming a ToolError here lets the message pass through the catch in run without "init
    // apply:" in front.
    throw refusal(messageOf(error), error);
  }
}

type Action = (call: Call, make: Environments) => Promise<string>;

/**
 * Record demands an entry for each action but the two reading ones, which run has already branched
 * off. The index by action in run therefore cannot miss.
 */
const actions: Record<Exclude<SetupAction, 'status' | 'doctor'>, Action> = {
  async init({ input, signal, dir, mode, pack }, make) {
    const agentId = stringArg(input, 'session_agent');
    const projectId = stringArg(input, 'project_id');
    const env = environmentOf(() => make.init(dir, signal, pack));
    // Arguments that were not given are left out as keys instead of being passed as null:
    // spreading false adds nothing.
    const report = await runInit(env, {
      dir,
      ...(agentId !== null && { agentId }),
      ...(projectId !== null && { projectId }),
      apply: mode === 'apply',
      confirm: booleanArg(input, 'confirm') === true,
    });
    return initReportText(mode, report);
  },

  async ci({ dir, mode, pack, installBase }) {
    const env = { inputs: () => bootstrapInputs(pack) };
    return ciReportText(mode, await runSetupCi(env, { dir, apply: mode === 'apply' }), installBase);
  },

  async labels({ input, signal, dir, mode, pack }, make) {
    const session = stringArg(input, 'session_agent');
    const env = make.labels(dir, signal, pack);
    // Unlike init, this hands over session even when it is null; what to do without one is up to
    // runSetupLabels.
    return labelsReportText(mode, await runSetupLabels(env, { dir, session, apply: mode === 'apply' }));
  },

  async protect({ input, signal, dir, mode, pack, installBase }, make) {
    const named: unknown[] = Array.isArray(input.branches) ? input.branches : [];
    // Drops whatever is not a usable name: ['main', '', 3] becomes ['main'], and a missing or
    // non-array value has already become an empty list.
    const branches = named.filter(name => typeof name === 'string' && name !== '') as string[];
    const env = make.protect(dir, signal, pack);
    const report = await runSetupProtect(env, { dir, branches, apply: mode === 'apply' });
    return protectReportText(mode, report, installBase);
  },

  async bootstrap({ input, dir, mode, pack }, make) {
    const projectId = stringArg(input, 'project_id');
    const reason = stringArg(input, 'reason');
    // A reason without rebootstrap is not filtered out here. It reaches runBootstrap, whose
    // refusal gets "bootstrap plan:" in front from the catch in run.
    const report = await runBootstrap(make.bootstrap(pack), {
      dir,
      ...(projectId !== null && { projectId }),
      rebootstrap: booleanArg(input, 'rebootstrap') === true,
      ...(reason !== null && { reason }),
      apply: mode === 'apply',
    });
    return bootstrapReportText(mode, report);
  },

  async upgrade({ input, dir, mode, pack }, make) {
    const session = stringArg(input, 'session_agent');
    // Nothing about the agent is checked here: session is null when the call names none, and
    // runUpgrade has to deal with that.
    const report = await runUpgrade(make.upgrade(dir, pack), { dir, session, apply: mode === 'apply' });
    return upgradeReportText(mode, report);
  },
};
