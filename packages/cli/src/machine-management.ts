// Adds a machine, or brings one up to this launcher's release, in two steps: first a plan, which changes nothing, then, once the
// owner has read it, its application. Whatever the plan rests on has to be the same by then.
import { randomUUID } from 'node:crypto';
import { errorMessage } from '@corvask/base/error-code.ts';
import { forgetOldest } from '@corvask/base/forget-oldest.ts';
import * as z from 'zod';
import { LauncherError } from './launcher-error.ts';
import { inspectRegisteredMachine } from './machine-inventory.ts';
import type { MachineInventory } from './inventory-record.ts';
import {
  readMachineRegistrySummary,
  registerMachineProfile,
  requireMachineEnabled,
  validateMachineProfile,
  type MachineProfile,
  type MachineRegistryOptions,
  type RegisteredMachine,
} from './machine-registry.ts';
import { connectRemote, type RemoteConnectionContext, type RemoteStage } from './remote-connection.ts';
import { parseRemoteArgs, type RemoteOptions } from './remote-options.ts';
import type { RemotePlan } from './remote-plan.ts';
import { sanitizeDetail } from './runtime-status.ts';
import { connectionProblem, SshCommandError } from './ssh-failure.ts';

const planInputSchema = z.discriminatedUnion('mode', [
  z.object({
    mode: z.literal('add'),
    label: z.string(),
    sshTarget: z.string(),
    sshPort: z.number().optional(),
    identityFile: z.string().optional(),
  }),
  z.object({ mode: z.literal('upgrade'), machineKey: z.string(), projectKey: z.string().optional() }),
]);
export type MachinePlanInput = z.input<typeof planInputSchema>;

/** What was asked for, with what the registry says of it now. */
type ResolvedMachineRequest =
  | { mode: 'add'; profile: MachineProfile }
  | {
      mode: 'upgrade';
      profile: MachineProfile;
      machine: RegisteredMachine;
      project?: { key: string; displayName: string; home: string };
    };

export interface MachinePlanSummary {
  id: string;
  mode: ResolvedMachineRequest['mode'];
  machine: { key: string | null; label: string; sshTarget: string };
  project: { key: string; displayName: string } | null;
  platform: string;
  installedVersion: string;
  targetVersion: string;
  runtime: string;
  actions: string[];
  /** A plan that cannot be applied says why. */
  blocker: string | null;
  deferredUpdate: boolean;
  expiresAt: string;
}
export interface MachineOperation {
  id: string;
  planId: string;
  mode: ResolvedMachineRequest['mode'];
  phase: 'running' | 'succeeded' | 'failed';
  stage: RemoteStage | 'checking';
  startedAt: string;
  error: string | null;
}
export interface AppliedMachine {
  machineKey: string;
  inventory: MachineInventory;
}

interface MachineManagementOptions {
  registry: MachineRegistryOptions;
  /** Ends whatever is under way. */
  signal: AbortSignal;
  now?: () => number;
  connect?: typeof connectRemote;
  inspect?: (machine: RegisteredMachine) => Promise<MachineInventory>;
}
export type MachineManagement = ReturnType<typeof createMachineManagement>;

type FlowHooks = Pick<RemoteConnectionContext, 'onPlan' | 'onProgress' | 'confirmPlan'>;

const PLAN_TTL_MS = 5 * 60_000;
const maxPlans = 32;

const planError = (message: string) => new LauncherError('EMACHINEPLAN', message);

export function createMachineManagement({
  registry,
  signal,
  now = Date.now,
  connect = connectRemote,
  inspect = (machine) => inspectRegisteredMachine(machine, { signal }),
}: MachineManagementOptions) {
  const plans = new Map<string, { request: ResolvedMachineRequest; fingerprint: string; expiresAt: number }>();
  let operation: MachineOperation | null = null;
  const isBusy = (): boolean => operation?.phase === 'running';

  async function resolveRequest(input: MachinePlanInput): Promise<ResolvedMachineRequest> {
    const summary = await readMachineRegistrySummary(registry);
    if (input.mode === 'add') {
      const { mode, ...profile } = input;
      validateMachineProfile(profile, summary);
      return { mode, profile };
    }
    const machine = summary.machines.find(({ key }) => key === input.machineKey);
    if (machine === undefined) throw planError('The selected Machine is no longer registered.');
    requireMachineEnabled(machine);
    const { displayName: label, sshTarget, sshPort, identityFile } = machine;
    const profile = { label, sshTarget, sshPort, identityFile };
    if (input.projectKey === undefined) return { mode: 'upgrade', profile, machine };
    const project = (await inspect(machine)).projects.find(({ key }) => key === input.projectKey);
    if (!project?.available || project.runtime.class !== 'running') {
      throw planError('The selected NerithProject is no longer running on this Machine. Refresh and probe again.');
    }
    const { key, displayName, home } = project;
    return { mode: 'upgrade', profile, machine, project: { key, displayName, home } };
  }

  /** The request comes from a page, not a terminal: nothing is printed or asked, and no tunnel is opened. */
  async function runRequest(
    request: ResolvedMachineRequest,
    { planOnly = false, ...hooks }: FlowHooks & { planOnly?: boolean },
  ): Promise<void> {
    const silent = { print: () => undefined, warn: () => undefined, tunnel: null };
    try {
      await connect({ ...remoteOptions(request), planOnly }, { env: registry.env, signal, ...silent, ...hooks });
    } catch (error) {
      if (!(error instanceof SshCommandError)) throw error;
      const problem = connectionProblem(error, request.profile.sshTarget);
      const reason = sanitizeDetail(error.stderr);
      throw new LauncherError('ESSH', problem?.message ?? [errorMessage(error), reason].filter(Boolean).join(': '), { cause: error });
    }
  }

  function storePlan(request: ResolvedMachineRequest, plan: RemotePlan): MachinePlanSummary {
    const id = randomUUID();
    const expiresAt = now() + PLAN_TTL_MS;
    plans.set(id, { request, fingerprint: JSON.stringify(plan), expiresAt });
    for (const [other, { expiresAt: end }] of plans) if (end < now()) plans.delete(other);
    forgetOldest(plans, maxPlans);
    const { label, sshTarget } = request.profile;
    const { machine, project } = request.mode === 'upgrade' ? request : {};
    return {
      id,
      mode: request.mode,
      machine: { key: machine?.key ?? null, label, sshTarget },
      project: project ? { key: project.key, displayName: project.displayName } : null,
      platform: plan.platform,
      installedVersion: plan.cliVersion,
      targetVersion: plan.installSource.cliVersion,
      runtime: `${plan.runtimeClass} · ${plan.runtimeOwner}`,
      actions: plan.mutations,
      blocker: plan.blocker || null,
      deferredUpdate: plan.deferredCliUpdate,
      expiresAt: new Date(expiresAt).toISOString(),
    };
  }

  async function applyRequest(
    before: ResolvedMachineRequest,
    fingerprint: string,
    current: MachineOperation,
    afterApply: (applied: AppliedMachine) => unknown,
  ): Promise<AppliedMachine> {
    const request = await resolveRequest(inputOf(before));
    if (JSON.stringify(request) !== JSON.stringify(before)) {
      throw planError('The Machine profile changed. Probe again before applying changes.');
    }
    let isConfirmed = false;
    await runRequest(request, {
      onProgress: (stage) => (current.stage = stage),
      onPlan: (plan) => {
        if (JSON.stringify(plan) === fingerprint) return;
        throw planError('Remote state changed since the probe. Review a fresh plan before applying changes.');
      },
      confirmPlan: async () => {
        if (isConfirmed) throw planError('The remote plan changed during the update. Probe again before continuing.');
        isConfirmed = true;
        return true;
      },
    });
    const machine = request.mode === 'add' ? await registerMachineProfile(request.profile, registry) : request.machine;
    const applied = { machineKey: machine.key, inventory: await inspect(machine) };
    await afterApply(applied);
    return applied;
  }

  return {
    /** While a plan is applied. */
    get busy(): boolean {
      return isBusy();
    },
    /** The last application, or the one under way. */
    currentOperation: (): MachineOperation | null => operation && { ...operation },

    /** Takes what a page has sent. */
    async plan(pageInput: unknown): Promise<MachinePlanSummary> {
      if (isBusy()) throw planError('Wait for the current Machine operation to finish.');
      const input = planInputSchema.safeParse(pageInput).data;
      if (input === undefined) throw planError('Enter an SSH target and Machine label.');
      const request = await resolveRequest(input);
      let plan: RemotePlan | undefined;
      try {
        await runRequest(request, { planOnly: true, onPlan: (made) => (plan = made), confirmPlan: async () => false });
      } catch (error) {
        if (!plan?.blocker) throw error;
      }
      if (plan === undefined) throw planError('The remote probe did not produce a plan.');
      return storePlan(request, plan);
    },

    /** A plan can be applied once, even when that fails. A failure of `afterApply` counts as one of the application. */
    async apply(planId: string, afterApply: (applied: AppliedMachine) => unknown = () => undefined): Promise<AppliedMachine> {
      if (isBusy()) throw planError('Another Machine operation is in progress.');
      const stored = plans.get(planId);
      plans.delete(planId);
      if (stored === undefined || stored.expiresAt < now()) {
        throw planError('This Machine plan expired. Probe again before applying changes.');
      }
      const { request, fingerprint } = stored;
      const startedAt = new Date(now()).toISOString();
      const current: MachineOperation = {
        id: randomUUID(),
        planId,
        mode: request.mode,
        phase: 'running',
        stage: 'checking',
        startedAt,
        error: null,
      };
      operation = current;
      try {
        const applied = await applyRequest(request, fingerprint, current, afterApply);
        Object.assign(current, { phase: 'succeeded', stage: 'verifying' });
        return applied;
      } catch (error) {
        Object.assign(current, { phase: 'failed', error: errorMessage(error) });
        throw error;
      }
    },
  };
}

const inputOf = (request: ResolvedMachineRequest): MachinePlanInput =>
  request.mode === 'add'
    ? { mode: 'add', ...request.profile }
    : { mode: 'upgrade', machineKey: request.machine.key, projectKey: request.project?.key };

function remoteOptions(request: ResolvedMachineRequest): RemoteOptions {
  const { sshTarget, sshPort, identityFile } = request.profile;
  const home = request.mode === 'upgrade' ? request.project?.home : undefined;
  const args = [
    sshTarget,
    ...(sshPort === undefined ? [] : ['--ssh-port', String(sshPort)]),
    ...(identityFile ? ['--identity', identityFile] : []),
    ...(home === undefined ? [] : ['--home', home]),
  ];
  return { ...parseRemoteArgs(args), batchMode: true };
}
