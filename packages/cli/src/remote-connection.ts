// `--remote`: makes the system of another machine usable from here. After each step the machine is asked anew, so that a
// connection that broke in the middle leaves nothing to guess.
import { errorMessage } from '@corvask/base/error-code.ts';
import { LauncherError } from './launcher-error.ts';
import {
  formatRunningRuntimeMismatch,
  remoteCliMatchesRelease,
  remoteRuntimeMustMatchPlan,
  runningOwnerMatches,
  runningRuntimeMatchesPlan,
  type RunningOwnerIdentity,
} from './release-matching.ts';
import { readRememberedRemotePort, rememberRemotePort } from './remembered-ports.ts';
import {
  buildRemoteCloneCommand,
  buildRemoteInstallCommand,
  buildRemoteServerStartCommand,
  buildRemoteServerStopCommand,
} from './remote-commands.ts';
import { DEFAULT_REPOSITORY_URL, resolveDevInstallExpectation, resolveLocalInstallIdentity } from './remote-install.ts';
import type { openRemotePage } from './remote-page.ts';
import type { RemoteOptions } from './remote-options.ts';
import {
  createRemotePlan,
  formatRemotePlan,
  remainingMutationsAfterClone,
  remainingMutationsAfterInstall,
  type RemotePlan,
} from './remote-plan.ts';
import {
  isRemoteRuntimeAttachable,
  probeRemoteControl,
  probeRemoteHost,
  remoteRuntimePort,
  type RemoteCli,
  type RemoteProbe,
} from './remote-probe.ts';
import { plainLines, sshShell, type RemoteShell } from './remote-shell.ts';
import { sleepOrAbort } from './runtime-client.ts';
import type { PrintText } from './ssh-connect.ts';

/**
 * Reported in the order in which the steps run; a step that isn't needed reports nothing. An
 * update of a running system can report `restarting` twice, once for the stop and once for the
 * start.
 */
export type RemoteStage = 'installing' | 'verifying-install' | 'preparing-source' | 'restarting' | 'verifying';

export interface RemoteConnectionContext {
  env: Record<string, string | undefined>;
  /** Takes a line. */
  print: PrintText;
  /** Takes what `ssh` and the other machine complain about. */
  warn: PrintText;
  /**
   * False declines. It can be asked again within one connection, when the machine turns out
   * different after a step.
   */
  confirmPlan: (question: string) => Promise<boolean>;
  /** Given the first plan before anything else is done with it; may throw. */
  onPlan?: (plan: RemotePlan) => void;
  onProgress?: (stage: RemoteStage) => void;
  /** The file remembers at which port the owner reached each machine; `command` is what he has typed. Null opens no page. */
  tunnel: { portsFile: string; open: typeof openRemotePage; command: string } | null;
  /**
   * Ends the wait between two polls of a starting system, and is handed on to the tunnel.
   */
  signal?: AbortSignal;
  shell?: RemoteShell;
}

/** One connection while it is made. */
interface Flow extends RemoteConnectionContext {
  /**
   * A copy of the requested options, with the remembered local port filled in.
   */
  options: RemoteOptions;
  shell: RemoteShell;
}

/** Gives the status that the command ends with. */
export async function connectRemote(requested: RemoteOptions, context: RemoteConnectionContext): Promise<number> {
  const { env, tunnel, print, onPlan } = context;
  const identity = await resolveLocalInstallIdentity(env);
  // Copied because the next line writes to it, and the caller's object should stay as it was.
  const options = { ...requested };
  // A local port of 0 means that none was asked for; a port given by the owner goes before the
  // remembered one.
  if (tunnel && options.localPort === 0) options.preferredLocalPort = await readRememberedRemotePort(tunnel.portsFile, options);
  const flow: Flow = { ...context, options, shell: context.shell ?? sshShell(options, context) };
  const { mode, planOnly, assumeYes } = options;
  // Stopping and asking for the status need no plan, so they use the control probe and never
  // install, clone or start anything.
  if (mode !== 'connect') {
    const cli = await probeRemoteControl(options, flow.shell);
    if (mode === 'stop') return stopManagedRemote(flow, cli);
    print(formatManagedRemoteStatus(options.destination, cli));
    // Only `running` gives 0, so a script can tell it from `starting`, `unhealthy` or a missing
    // status, which give 1.
    return cli.status?.class === 'running' ? 0 : 1;
  }

  const probe = await probeRemoteHost(options, flow.shell);
  // Later entries win: what is resolved for a development install replaces fields of the same name
  // in the local identity. An empty repository variable falls back to the default address, just
  // like an unset one.
  const plan = createRemotePlan(options, probe, {
    ...identity,
    ...(await resolveDevInstallExpectation(identity, probe.platform, env)),
    installBaseUrl: env['BRIVORA_REMOTE_TEST_INSTALL_BASE_URL'] ?? '',
    repositoryUrl: env['BRIVORA_REMOTE_TEST_REPOSITORY_URL'] || DEFAULT_REPOSITORY_URL,
  });
  onPlan?.(plan);
  print(formatRemotePlan(plan));
  const runsAtPort = remoteRuntimePort(probe.status);
  // What runs can be used without changes if no checkout was asked for and the port fits. With a
  // system at 47331, no `--remote-port` or `--remote-port 47331` gives true, while `--remote-port
  // 47000` gives false.
  const isUsable = options.appDir === '' && runsAtPort !== null && (!options.remotePortExplicit || runsAtPort === options.remotePort);
  // A blocked plan doesn't have to end the connection when something usable runs there. With
  // `--yes` it does, because the caller asked for the plan to be applied and nobody is there to
  // notice the difference.
  if (plan.blocker !== '' && isUsable && tunnel !== null && !planOnly && !assumeYes) {
    print('What runs there is opened as it is.');
    return openTunnel(flow, probe);
  }
  // Comes before the `planOnly` check, so `--plan` also fails with `EREMOTEPLAN` when the plan
  // can't be carried out.
  refuseBlocked(plan);
  if (planOnly) {
    print('Plan complete. No remote files or processes were changed.');
    return 0;
  }
  // A plan without mutations changes nothing on the machine and needs no approval.
  if (plan.mutations.length > 0 && !assumeYes) {
    if (isUsable) print('If you decline, what runs there is opened as it is.');
    if (!(await flow.confirmPlan('Apply this remote plan?'))) {
      print('No changes made.');
      // Declining is not an error: the status is that of the tunnel to what already runs, or 0
      // when there is nothing to open.
      return isUsable ? openTunnel(flow, probe) : 0;
    }
  }
  const applied = await applyPlan(flow, { plan, probe });
  if (applied === 'declined') return 0;
  // Checked even when no step had to run, since the first probe is then the state that the tunnel
  // would open.
  assertReached(options, applied);
  return openTunnel(flow, applied.probe);
}

/**
 * An empty `blocker` means that the plan can go ahead.
 */
function refuseBlocked({ blocker }: RemotePlan): void {
  if (blocker !== '') throw new LauncherError('EREMOTEPLAN', blocker);
}

/**
 * What the next step has to do, and the state of the machine it starts from. Installing and
 * cloning renew both; the start step renews only the probe.
 */
interface PlannedState {
  plan: RemotePlan;
  probe: RemoteProbe;
}

/**
 * A step that its plan doesn't ask for hands the state on unchanged. The order matters: cloning
 * and starting work with the plan refreshed after the installation, and the start needs the CLI
 * path found by the latest probe.
 */
async function applyPlan(flow: Flow, planned: PlannedState): Promise<PlannedState | 'declined'> {
  const installed = await installStep(flow, planned);
  const cloned = installed === 'declined' ? installed : await cloneStep(flow, installed);
  return cloned === 'declined' ? cloned : startStep(flow, cloned);
}

// Steps

interface RemoteAction<T extends RemoteCli> {
  announcement: string;
  command: string;
  /**
   * Handed to the shell with the command; true unless set. False is for commands whose second run
   * could hit something other than the first one did.
   */
  repeatable?: boolean;
  /** Printed when the action has failed, before its result is looked up. */
  checkingMessage: string;
  probe: () => Promise<T>;
  /**
   * Asked only after a failure. When the command reports success, the caller has to check the
   * returned probe itself.
   */
  isDone: (probe: T) => boolean;
  /** Printed when the action turns out to have taken effect all the same. */
  doneMessage: string;
  /** Throws for a state of the machine that matters more than the failure of the action. */
  check?: (probe: T) => void;
}

/** Runs an action on the machine and probes its result. An action that reports a failure but has taken effect counts as done. */
async function runRemoteAction<T extends RemoteCli>({ shell, print }: Flow, action: RemoteAction<T>): Promise<T> {
  print(action.announcement);
  // The error is wrapped in an object so that `undefined` can mean "no failure", whatever value
  // was thrown.
  let failure: { error: unknown } | undefined;
  try {
    const output = plainLines(await shell.change(action.command, { repeatable: action.repeatable ?? true }));
    if (output !== '') print(output);
  } catch (error) {
    failure = { error };
    print(`${action.checkingMessage}...`);
  }
  // If the machine can't be probed after a failed action, the action's error is thrown, as it is
  // nearer to the cause than the second one.
  const probe = await action.probe().catch((error: unknown) => {
    throw failure === undefined ? error : failure.error;
  });
  // Runs before the failure is looked at and also after a success, so a change of owner is
  // reported in place of a broken connection.
  action.check?.(probe);
  if (failure === undefined) return probe;
  // The probe shows no effect, so the original error is passed on unchanged.
  if (!action.isDone(probe)) throw failure.error;
  print(action.doneMessage);
  return probe;
}

async function installStep(flow: Flow, { plan, probe }: PlannedState): Promise<PlannedState | 'declined'> {
  if (!plan.installCli) return { plan, probe };
  const { options, shell, onProgress } = flow;
  onProgress?.('installing');
  // Used twice: to decide whether a failed installation has taken effect all the same, and to
  // reject one that reported success but left another release.
  const matches = (now: RemoteProbe) => remoteCliMatchesRelease(now, { ...plan, nativeRuntimeRequired: plan.nativeRuntimeExpected });
  let after = await runRemoteAction(flow, {
    announcement: `Installing the native Brivora CLI Runtime on ${options.destination} with the normal installer...`,
    command: buildRemoteInstallCommand(plan),
    checkingMessage: 'The SSH action ended unexpectedly; checking whether the remote install completed',
    probe: () => {
      // Reported from inside the probe, so that the stage changes as soon as the installer has
      // ended, whether it failed or not.
      onProgress?.('verifying-install');
      return probeRemoteHost(options, shell);
    },
    isDone: matches,
    doneMessage: 'The remote install completed before the disconnect; continuing from detected state.',
  });
  if (!matches(after)) {
    throw new LauncherError('EREMOTEINSTALL', 'The remote Brivora CLI install completed, but it does not match the invoking local CLI');
  }
  // The old system is stopped only once the new release is known to be in place, so a failed
  // installation leaves it running. The start itself is left to `startStep`.
  if (plan.restartOwner !== null) {
    onProgress?.('restarting');
    after = await stopNativeRuntimeAfterUpdate(flow, plan.restartOwner, after);
  }
  return approveRemainder(flow, plan, after, {
    expected: remainingMutationsAfterInstall(plan),
    after: 'the CLI install',
    declined: 'The remote CLI is installed',
  });
}

const hasCheckout = ({ sourceCheckoutState }: RemoteProbe): boolean => sourceCheckoutState === 'present';

/**
 * Same pattern as the installation: act, look at the result, then compare what remains with what
 * was approved. The state `present` is the only one that counts as a checkout, so a successful
 * command without one is still an error.
 */
async function cloneStep(flow: Flow, { plan, probe }: PlannedState): Promise<PlannedState | 'declined'> {
  if (!plan.cloneSource) return { plan, probe };
  const { options, shell, onProgress } = flow;
  onProgress?.('preparing-source');
  const after = await runRemoteAction(flow, {
    announcement: `Preparing the managed Brivora source on ${options.destination}...`,
    command: buildRemoteCloneCommand(plan.serverAppDir, plan.installSource, plan.repositoryUrl),
    checkingMessage: 'The SSH action ended unexpectedly; checking whether source preparation completed',
    probe: () => probeRemoteHost(options, shell),
    isDone: hasCheckout,
    doneMessage: 'The source checkout completed before the disconnect; continuing from detected state.',
  });
  if (!hasCheckout(after)) {
    throw new LauncherError('EREMOTESOURCE', `Brivora source preparation did not create a valid checkout at ${plan.serverAppDir}`);
  }
  return approveRemainder(flow, plan, after, {
    expected: remainingMutationsAfterClone(plan),
    after: 'source preparation',
    declined: 'The remote source is ready',
  });
}

/** What is left to do has to be what was approved, or the owner is asked again. */
async function approveRemainder(
  { options, print, confirmPlan }: Flow,
  before: RemotePlan,
  probe: RemoteProbe,
  { expected, after, declined }: { expected: string[]; after: string; declined: string },
): Promise<PlannedState | 'declined'> {
  // Others may have the usual port there by now: a system that was stopped for its update comes back where it was.
  const plan = createRemotePlan({ ...options, remotePort: before.remotePort }, probe, before);
  // Compares the texts in order, so the same actions in another sequence count as a change. If
  // `start remote Brivora Server` was expected and a takeover is planned now, the new plan is
  // printed and put to the owner.
  const isExpected = JSON.stringify(plan.mutations) === JSON.stringify(expected);
  if (!isExpected || plan.blocker !== '') {
    print(`Remote facts changed after ${after}. Review the refreshed plan:`);
    print(formatRemotePlan(plan));
  }
  // Comes after the printing, so the owner sees the refreshed plan before the error that ends the
  // run.
  refuseBlocked(plan);
  // With `--yes`, or when nothing is left to do, a changed plan goes on without a question; a
  // blocked one has already thrown above.
  if (!isExpected && plan.mutations.length > 0 && !options.assumeYes && !(await confirmPlan('Apply the refreshed remote plan?'))) {
    print(`${declined}; no additional actions were applied.`);
    return 'declined';
  }
  return { plan, probe };
}

const startPollMs = 1000;

async function startStep(flow: Flow, { plan, probe }: PlannedState): Promise<PlannedState> {
  // Nothing to start: the probe at hand goes on to `assertReached` as it is.
  if (!plan.startServer) return { plan, probe };
  const { options, onProgress } = flow;
  onProgress?.('restarting');
  // The plan's port is used because an update brings a system back where it was, for example at
  // 47400 instead of the usual 47331. The native Runtime is started without a source directory.
  const start = { ...options, remotePort: plan.remotePort, appDir: plan.nativeRuntimeExpected ? '' : plan.serverAppDir };
  const after = await runRemoteAction(flow, {
    announcement: `${options.takeover ? 'Replacing' : 'Starting'} Brivora Server on ${options.destination}...`,
    command: buildRemoteServerStartCommand(start, requireCliPath(probe)),
    repeatable: !options.takeover, // a second time it would replace what it has just started
    checkingMessage: 'The SSH action ended unexpectedly; checking whether the remote Server became ready',
    // A successful command is not judged here; `assertReached` later refuses a system that isn't
    // ready.
    probe: () => probeStarted(flow),
    isDone: ({ status }) => isRemoteRuntimeAttachable(status),
    doneMessage: 'The remote Server became ready before the disconnect; continuing from detected state.',
  });
  return { plan, probe: after };
}

/** A start goes on there when the connection breaks. */
async function probeStarted({ options, shell, signal }: Flow): Promise<RemoteProbe> {
  // `performance.now()` doesn't jump when the clock is set, so the wait keeps its length.
  const deadline = performance.now() + options.waitMs;
  for (;;) {
    const probe = await probeRemoteHost(options, shell);
    // Probes at least once, even with a wait of 0. Only `starting` is worth waiting for; at the
    // deadline that state is returned rather than thrown, and the callers decide what it means.
    if (probe.status?.class !== 'starting' || performance.now() >= deadline) return probe;
    await sleepOrAbort(startPollMs, signal);
  }
}

/**
 * The path is null when the probe found no CLI, for instance because it was removed between two
 * steps.
 */
function requireCliPath({ cliPath }: RemoteCli): string {
  if (cliPath !== null) return cliPath;
  throw new LauncherError('EREMOTECLI', 'The remote Brivora CLI is gone');
}

/**
 * A missing status doesn't count as stopped, since it says nothing about what runs there.
 */
const isStopped = ({ status }: RemoteCli): boolean => status?.class === 'absent';
const stopFailure = (message: string) => new LauncherError('EREMOTESTOP', message);

/** Stops the system of the previous release. Another one that has been started in its place meanwhile keeps running. */
export async function stopNativeRuntimeAfterUpdate(flow: Flow, owner: RunningOwnerIdentity, probe: RemoteProbe): Promise<RemoteProbe> {
  const { options, shell, print } = flow;
  // The old system may have ended by itself while the release was installed. There is nothing to
  // stop then, and sending a stop could reach one that somebody starts in the meantime.
  if (isStopped(probe)) {
    print('The previous remote Server stopped during the CLI update; starting the updated Runtime.');
    return probe;
  }
  // The owner noted in the first plan has to be the one still running; otherwise the stop would
  // hit a system that nobody agreed to end.
  if (!runningOwnerMatches(probe.status, owner)) {
    const outcome = 'Brivora did not stop the new owner; inspect the remote Runtime before reconnecting.';
    throw new LauncherError('EREMOTEOWNER', `The remote CLI Server owner changed during the CLI update. ${outcome}`);
  }
  const after = await runRemoteAction(flow, {
    announcement: `Stopping the previous Brivora Server on ${options.destination} before starting the updated Runtime...`,
    command: buildRemoteServerStopCommand(options, requireCliPath(probe)),
    repeatable: false,
    checkingMessage: 'The connection ended unexpectedly; checking whether the previous remote Server stopped',
    probe: () => probeRemoteHost(options, shell),
    // Looks for a stranger even when the stop reported success. The same owner still running
    // passes here and ends in the error below, or in the failure of the action.
    check: ({ status }) => {
      if (status?.class !== 'running' || runningOwnerMatches(status, owner)) return;
      const outcome = 'Brivora will not stop the new owner.';
      throw new LauncherError('EREMOTEOWNER', `The remote CLI Server owner changed while the previous Runtime was stopping. ${outcome}`);
    },
    isDone: isStopped,
    doneMessage: 'The previous remote Server stopped before the disconnect; continuing with the updated Runtime.',
  });
  // Reached without `isStopped` when the stop reported success but the system is, say, still
  // `running` or gives no status.
  if (isStopped(after)) return after;
  throw stopFailure(`The previous remote Brivora Server did not stop cleanly (${after.status?.class ?? 'unknown'})`);
}

// The end of it

/** The system that answers has to be the one that the plan meant. */
function assertReached(options: RemoteOptions, { plan, probe }: PlannedState): void {
  // The checks go from general to particular: first that something answers, then that it is the
  // right release or checkout, then the port. A mismatch is thus never reported for a system that
  // isn't ready.
  const { status } = probe;
  if (!isRemoteRuntimeAttachable(status)) {
    throw new LauncherError('EREMOTENOTREADY', `Remote Brivora Server is not ready after apply (${status?.class ?? 'no status'})`);
  }
  // A planned native Runtime has to match in any case; for others the options and the probe
  // decide.
  const mustMatch = plan.nativeRuntimeExpected || remoteRuntimeMustMatchPlan(options, probe);
  if (mustMatch && !runningRuntimeMatchesPlan(options, probe)) {
    throw new LauncherError('EREMOTERUNTIME', formatRunningRuntimeMismatch(options, probe));
  }
  const remotePort = remoteRuntimePort(status);
  // Without an explicit `--remote-port` any port will do, because the tunnel goes to the one that
  // the status reports.
  if (options.remotePortExplicit && remotePort !== options.remotePort) {
    const portNote = `not the requested --remote-port ${options.remotePort}`;
    throw new LauncherError('EREMOTEPORT', `Remote Brivora Server is listening on ${remotePort}, ${portNote}`);
  }
}

async function openTunnel(flow: Flow, { status }: RemoteProbe): Promise<number> {
  const { env, options, tunnel, print, onProgress, signal } = flow;
  onProgress?.('verifying');
  // Both ways to this point have checked for something to attach to, so the 0 is there for the
  // type rather than for a real port.
  const remotePort = remoteRuntimePort(status) ?? 0;
  print(`Remote Brivora Server is ready at ${status?.endpoints.web}`);
  if (tunnel === null) return 0;
  const { portsFile, open, command } = tunnel;
  // A port that can't be stored is printed and not thrown, because it costs only the same local
  // port next time, while an error here would reach the open tunnel.
  const remember = (localPort: number) =>
    rememberRemotePort(portsFile, options, localPort).catch((error: unknown) =>
      print(`Brivora could not remember this tunnel port (${errorMessage(error)}).`),
    );
  // `remotePort` comes after the spread options and replaces the requested port with the one that
  // is in use. The project id lets the page be tied to this system rather than to whoever answers
  // at the port later.
  return open({ ...options, env, command, remotePort, projectId: status?.projectId, onReady: remember, ...(signal && { signal }) }, print);
}

export async function stopManagedRemote(flow: Flow, cli: RemoteCli): Promise<number> {
  const { options, shell, print } = flow;
  const { destination } = options;
  const { status, cliPath } = cli;
  // The order of these checks decides the answer: no CLI is an error, an already stopped system is
  // a success, and only a `running` one that offers `runtime.stop` gets the command.
  if (cliPath === null) throw stopFailure(`No managed Brivora CLI was found on ${destination}; there is no CLI Server to stop`);
  if (status?.class === 'absent') {
    print(`Brivora Server is already stopped on ${destination}.`);
    return 0;
  }
  if (status?.class !== 'running') throw stopFailure(`Remote Runtime is ${status?.class ?? 'unknown'} and is not controllable`);
  if (!status.capabilities.includes('runtime.stop')) throw stopFailure('Remote Runtime does not advertise structured runtime.stop support');
  // Left repeatable, unlike the stop during an update. The result is read with the control probe,
  // so a connection that broke after the stop still ends in success.
  const after = await runRemoteAction(flow, {
    announcement: `Stopping Brivora Server on ${destination}...`,
    command: buildRemoteServerStopCommand(options, cliPath),
    checkingMessage: 'The connection ended unexpectedly; checking whether the remote Server stopped',
    probe: () => probeRemoteControl(options, shell),
    isDone: isStopped,
    doneMessage: 'The remote Server stopped before the disconnect; continuing from detected state.',
  });
  // Covers a command that reported success while the system is in some other state than `absent`.
  if (!isStopped(after)) throw stopFailure(`Remote Brivora Server did not stop cleanly (${after.status?.class ?? 'unknown'})`);
  print(`Brivora Server is stopped on ${destination}.`);
  return 0;
}

export function formatManagedRemoteStatus(destination: string, { cliPath, cliVersion, status }: RemoteCli): string {
  // Status and owner can both be missing. The empty object then leaves both names undefined, and
  // the parts of the text that depend on them are left out.
  const { surface, launchRoot } = status?.owner ?? {};
  return [
    '',
    'Brivora Remote',
    '',
    `Target:  ${destination}`,
    `CLI:     ${cliPath === null ? 'not installed' : `${cliVersion ?? 'unknown'} at ${cliPath}`}`,
    `Runtime: ${status?.class ?? 'unknown'}${surface === undefined ? '' : ` (${surface})`}`,
    ...(status?.home == null ? [] : [`Home:    ${status.home}`]),
    ...(launchRoot === undefined ? [] : [`${status?.provider.kind === 'source' ? 'Source:' : 'Runtime:'}  ${launchRoot}`]),
    ...(status?.endpoints.web === undefined ? [] : [`Web:     ${status.endpoints.web}`]),
    '',
  ].join('\n');
}
