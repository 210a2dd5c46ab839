/*
 * Takes a workspace through a full round: commands typed into its shell, an Issue created there
 * for a moment shortly ahead, and the agent's run that follows from it. `useWorkspace` does this
 * in the page, ticking off `checks` as it goes and turning an error into a field of the receipt,
 * so that cleanup and report still take place. The shell's side saves the receipt first and judges
 * it afterwards. The order matters: the agent is configured before the Issue exists, and the
 * shell's helper is defined before the commands that use it.
 */
import { writeFile } from 'node:fs/promises';
import type { IssueDetail } from '#src/workspaces/issues/issue-detail.ts';
import type { HeadlessStructuredOutput } from '#src/workspaces/headless/structured-output.ts';
import type { IssueBoardSnapshot } from '#src/workspaces/issues/issue-board.ts';
import { runInPage, type PageTools, type PageWindow } from '../page-script.ts';
import { ACCEPTANCE, SCHEDULED_ISSUE_ID, SHELL_ISSUE_ID, TYPED_LINES } from './typed-lines.ts';

/**
 * Handed over as an argument, because the function runs in the page, where this module's imports
 * don't exist.
 */
const RUN_INPUT = { ...ACCEPTANCE, shellIssueId: SHELL_ISSUE_ID, scheduledIssueId: SCHEDULED_ISSUE_ID, lines: TYPED_LINES };

export type WorkspaceAcceptanceReceipt = Awaited<ReturnType<typeof useWorkspace>>;

/**
 * A workspace with its commands, a shell that uses them, and an Issue that the agent program does when its time comes. The receipt
 * is written of every run that has begun.
 */
export async function runRendererWorkspaceAcceptanceSmoke(window: PageWindow, env: NodeJS.ProcessEnv): Promise<string> {
  // Trimmed, so a value of blanks counts as missing.
  const aiBaseUrl = env['BRIVORA_WORKSPACE_ACCEPTANCE_AI_BASE_URL']?.trim();
  const receiptPath = env['BRIVORA_SMOKE_RECEIPT_PATH']?.trim();
  if (!aiBaseUrl || !receiptPath) {
    process.exitCode = 1; // the process was started for this check alone, so it fails with it
    throw new Error('AI base URL or receipt path missing');
  }
  const receipt = await runInPage(window, useWorkspace, { ...RUN_INPUT, aiBaseUrl });
  // Saved before the checks are judged, so a failed run leaves its receipt too.
  await writeFile(receiptPath, `${JSON.stringify(receipt, null, 2)}\n`);
  const failed = Object.entries(receipt.checks).flatMap(([name, passed]) => (passed ? [] : name));
  // A false check fails the run even without an error, for example when everything worked but the
  // workspace could not be deleted.
  if (failed.length > 0) throw new Error(`${receipt.error ?? 'Workspace acceptance failed'}; failed checks: ${failed.join(', ')}`);
  return ` ${JSON.stringify(receipt)}`;
}

async function useWorkspace({ page, send, requestJson, jsonOrText, until }: PageTools, given: typeof RUN_INPUT & { aiBaseUrl: string }) {
  const started = Date.now();
  const { pty } = page.brivora ?? {};
  // Thrown before anything is created, so there is nothing to clean up and no receipt.
  if (!pty) throw new Error('window.brivora.pty missing');
  // All start as false and turn true when their proof is seen; a step that was never reached
  // therefore counts as failed.
  const checks = {
    workspaceCreated: false,
    gitReady: false,
    cliEnvironmentInjected: false,
    allCliManifestsLoaded: false,
    shellCliRoundTrip: false,
    scheduledIssueDispatched: false,
    scheduledIssueAutoCompleted: false,
    managedPiAssistantReply: false,
    managedPiStructuredOutput: false,
    managedPiDiagnosticCompaction: false,
    managedPiCliSideEffect: false,
    cleanupComplete: false,
  };
  const { shellIssueId, scheduledIssueId, lines } = given;
  // Empty means not created yet, which the cleanup below tests for.
  let workspaceId = '';
  let workspacePath = '';
  let sessionPath = '';
  let failure: string | undefined;

  try {
    const tag = `acceptance-${Date.now().toString(36)}`;
    const created = await requestJson<{ workspace: { id: string } }>('POST', '/api/workspaces', { tag, template: 'chat' });
    workspaceId = created.workspace.id;
    workspacePath = `/api/workspaces/${encodeURIComponent(workspaceId)}`;
    checks.workspaceCreated = true;
    const { aiBaseUrl: baseUrl, apiKey, model } = given;
    // Points the agent at the given model endpoint. This has to be in place before the scheduled
    // run starts.
    await requestJson('PUT', `${workspacePath}/agent-config/pi`, { baseUrl, apiKey, model, wireShape: 'openai-chat' });
    const { sessionId } = await requestJson<{ sessionId: string }>('POST', `${workspacePath}/sessions/spawn`, { agent: 'shell' });
    sessionPath = `${workspacePath}/sessions/${encodeURIComponent(sessionId)}`;
    await runShellContract(sessionId);
    checks.shellCliRoundTrip = true;
    if (!(await hasIssue(shellIssueId))) throw new Error('shell CLI issue side effect was not visible through /api/issues');
    if (!(await hasIssue(scheduledIssueId))) throw new Error('scheduled Issue was not visible through /api/issues');
    await seeScheduledRun();
    if (!(await hasIssue(given.agentIssueId))) throw new Error('managed Pi CLI issue side effect was not visible through /api/issues');
    checks.managedPiCliSideEffect = true;
  } catch (error) {
    // Kept instead of thrown on, so that the cleanup and the receipt follow.
    failure = error instanceof Error ? error.message : String(error);
  }
  if (sessionPath !== '') await send('POST', `${sessionPath}/pause`).catch(() => undefined);
  // Takes the answer's `ok` as proof, and a failed request as false. If no workspace was made, the
  // check stays false.
  if (workspacePath !== '')
    checks.cleanupComplete = await send('DELETE', workspacePath).then(
      ({ ok }) => ok,
      () => false,
    );
  return {
    schemaVersion: 1,
    mode: 'packaged-electron',
    workspaceType: 'chat',
    runtime: 'pi',
    transport: 'electron-pty+tool-socket',
    workspaceId,
    durationMs: Date.now() - started,
    ...(failure !== undefined && { error: failure }),
    checks,
  };

  // Compares the workspace too, since the Issue ids are fixed and another workspace could hold the
  // same one.
  async function hasIssue(id: string): Promise<boolean> {
    const { workspaces } = await requestJson<IssueBoardSnapshot>('GET', '/api/issues');
    return workspaces.some(({ wsId, issues }) => wsId === workspaceId && issues.some((issue) => issue.id === id));
  }

  async function seeScheduledRun(): Promise<void> {
    const readIssue = () => requestJson<IssueDetail>('GET', `/api/issues/${encodeURIComponent(workspaceId)}/${scheduledIssueId}`);
    // Undefined while there is no run yet and while the run is going on, so one wait covers both
    // its start and its end.
    const endedRun = async () => {
      const [newest] = (await readIssue()).runs;
      return newest?.status === 'running' ? undefined : newest;
    };
    const run = await until(endedRun, 120_000, `scheduled managed Pi Automation run timed out: ${scheduledIssueId}`);
    const { taskId, issueId, processStarted, status, exitCode, killed, error } = run;
    if (issueId !== scheduledIssueId || !processStarted)
      throw new Error(`scheduled Issue did not produce a process-backed run: ${JSON.stringify(run)}`);
    // Ticked before the outcome is looked at: a run that started and then failed was still
    // dispatched.
    checks.scheduledIssueDispatched = true;

    const { structured, stdout, stderr } = await requestJson<{
      structured: HeadlessStructuredOutput | null;
      stdout: { text: string } | null;
      stderr: { text: string } | null;
    }>('GET', `/api/headless/${encodeURIComponent(taskId)}/output`);
    // All three must agree; the error output goes into the message to explain a failure.
    if (status !== 'done' || killed || exitCode !== 0)
      throw new Error(`managed Pi headless run failed: ${JSON.stringify({ status, exitCode, killed, error, stderr })}`);
    if (structured?.assistantText?.trim() !== given.assistantText)
      throw new Error(`managed Pi assistant reply was not decoded: ${JSON.stringify(structured?.assistantText)}`);
    checks.managedPiAssistantReply = true;
    const { schemaVersion, metrics, blocks } = structured;
    // A counted call isn't enough: one of the blocks must also be a tool that completed.
    const hasUsedTool = metrics.toolCalls >= 1 && blocks.some((block) => block.type === 'tool' && block.status === 'completed');
    if (schemaVersion !== 1 || !hasUsedTool) throw new Error(`managed Pi structured output was not decoded: ${JSON.stringify(structured)}`);
    checks.managedPiStructuredOutput = true;
    // Such updates must not remain in the stored log. A log without text passes.
    if (/"type":"(message_update|tool_execution_update)"/.test(stdout?.text ?? ''))
      throw new Error('managed Pi diagnostic log retained transient updates');
    checks.managedPiDiagnosticCompaction = true;

    // Read separately from the run, as the Issue may become `done` a little after the run has
    // ended.
    const isDone = async () => (await readIssue()).issue.status === 'done';
    await until(isDone, 10_000, `scheduled Issue did not reach status done: ${scheduledIssueId}`);
    checks.scheduledIssueAutoCompleted = true;
  }

  async function runShellContract(sessionId: string): Promise<void> {
    // The `!` is needed because the check for a missing `pty` above doesn't narrow the type inside
    // a hoisted function.
    const terminal = pty!.connect({ sessionId, cols: 120, rows: 32 });
    const decoder = new TextDecoder();
    let output = '';
    let isAttached = false;
    let closing: string | undefined;
    const listeners = [
      pty!.onMessage(terminal, ({ type, data }) => {
        if (type === 'control') {
          // Once attached, it stays so; later control messages can't reset it.
          isAttached ||= (jsonOrText(data) as { type?: string } | null)?.type === 'attached';
          return;
        }
        // Streaming keeps a character whole when its bytes are split over two messages.
        output += typeof data === 'string' ? data : decoder.decode(data, { stream: true });
        // Searches everything received so far, since a marker may arrive in pieces.
        checks.cliEnvironmentInjected ||= output.includes('__BRIVORA_CLI_ENV_OK__');
        checks.allCliManifestsLoaded ||= output.includes('__BRIVORA_CLI_MANIFESTS_OK__');
        checks.gitReady ||= output.includes('__BRIVORA_GIT_OK__');
      }),
      pty!.onClose(terminal, ({ code, reason }) => (closing = `${code} ${reason}`)),
    ];
    // The carriage return is what the Enter key sends.
    const type = (line: string) => pty!.send(terminal, new TextEncoder().encode(`${line}\r`));
    // The message may be printed to a terminal, which must not act on control characters in it.
    const withOutput = (problem: string) => `${problem}: ${output.slice(-4000).replace(/[^\P{Cc}\n](\[[\d;?]*[A-Za-z])?/gu, '')}`;
    // `problem` may be a function, so that the message holds the output at the time of failure and
    // not at the start of the wait.
    const waitForOutput = (isSeen: () => boolean, ms: number, problem: string | (() => string)) => {
      const look = () => {
        // Success is looked for first, so a terminal that closes right after the marker still
        // passes.
        if (isSeen()) return true;
        // Ends the wait as soon as a step reports failure, with the step's label, status and
        // output in the message.
        if (output.includes('__BRIVORA_WORKSPACE_CLI_STEP_FAILED__')) throw new Error(withOutput('Workspace CLI contract step failed'));
        if (closing !== undefined) throw new Error(`PTY closed before Workspace CLI contract completed: ${closing}`);
        return false;
      };
      return until(look, ms, problem);
    };
    const printed = (marker: string) => output.includes(`__BRIVORA_${marker}__`);
    /** The next line is typed after this one's marker, so that a slow terminal can't join them. */
    const enter = async (line: string, marker: string, ms: number, problem: string) => {
      type(line);
      await waitForOutput(
        () => printed(marker),
        ms,
        () => withOutput(problem),
      );
    };

    try {
      await waitForOutput(() => isAttached, 10_000, 'PTY attached timeout');
      // An attached terminal is not yet a shell that reads.
      let typedAt = 0;
      // `typedAt` starts at 0, so the first look types the probe at once. After that it is typed
      // again at most every 500 ms, as a line sent before the shell reads may be lost.
      const isReading = () => {
        if (printed('SHELL_READY')) return true;
        if (Date.now() - typedAt >= 500) {
          typedAt = Date.now();
          type(lines.probe);
        }
        return false;
      };
      await waitForOutput(isReading, 10_000, () => withOutput('Workspace shell-ready timeout'));
      // Defines `bv_step`, which the contract line calls.
      await enter(lines.helper, 'STEP_HELPER_READY', 10_000, 'Workspace CLI helper-ready timeout');
      // `replace` with a string changes the first match alone, which is the quoted id; the later
      // `WORKSPACE_CLI_CONTRACT` of the marker stays intact.
      const contract = lines.contract.replace('WORKSPACE', workspaceId);
      await enter(contract, 'WORKSPACE_CLI_CONTRACT_OK', 20_000, 'Workspace CLI contract timeout');
      // Worked out just before typing, because the time taken by the contract would otherwise use
      // up the 1.5 seconds.
      const scheduledIssue = lines.scheduledIssue.replace('TIME', new Date(Date.now() + 1500).toISOString());
      await enter(scheduledIssue, 'SCHEDULED_ISSUE_OK', 20_000, 'Scheduled Issue CLI creation timeout');
    } finally {
      // Runs after a failure too, so no listener or connection outlives the check.
      for (const remove of listeners) remove();
      pty!.close(terminal);
    }
  }
}
