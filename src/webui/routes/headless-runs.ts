/*
 * Starts headless agent runs, tries a Session's agent with one prompt, and reports how a Session
 * would be resumed. The two handlers that run an agent check ids and body first, then find the
 * Workspace, the Session or resume identity and the adapter, and only then call executions. Errors
 * from executions pass through failureOf, which keeps expected reasons apart from unexpected
 * failures. The diagnostics route calls no execution and gathers its answer from the registries,
 * the pool, a spawn plan and the transcript directory.
 */
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Hono } from 'hono';
import { errorMessage } from '@corvask/base/error-code.ts';
import { refusal, safeJson } from '../../core/http-error.ts';
import type { StructuredLogger } from '../../core/logger.ts';
import { isAgentRuntime, type AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import type { CliAdapter, ResumeIntent } from '../../workspaces/cli-adapter.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../../workspaces/lifecycle/workspace-registry.ts';
import { resumeModeOf } from '../../workspaces/service/launch.ts';
import { HeadlessCapacityError } from '../../workspaces/service/headless-places.ts';
import { readStartSettings } from '../../workspaces/service/session-start.ts';
import { SessionRuntimeBindingError } from '../../workspaces/launch/session-runtime-binding.ts';
import { HeadlessResumeError } from '../../workspaces/sessions/resume-claims.ts';
import type { SessionRecord } from '../../workspaces/session-record.ts';
import type { SessionRegistry } from '../../workspaces/session-registry.ts';
import { ExecutionError } from '../../workspaces/sessions/execution-error.ts';
import { SessionAdmissionError } from '../../workspaces/sessions/launch-block.ts';
import type { ResumeRegistry } from '../../workspaces/sessions/resume-registry.ts';
import { resolveWorkspaceRuntimeAgent, type WorkspaceRuntimeSettings } from '../../workspaces/sessions/runtime-settings.ts';
import { sessionBusyError } from '../../workspaces/sessions/session-start-error.ts';
import { TakeoverError } from '../../workspaces/sessions/session-takeovers.ts';
import { answerSessionError, blockedRefusal, credentialRefusal, workspaceToWorkIn } from './session-refusals.ts';
import { validId, validIds } from './session-request.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';
import { runtimeWorkspace } from './workspace-request.ts';

const MAX_PROMPT = 16_000;
/** The longest that a timer takes. */
const MAX_TIMEOUT_MS = 2_147_478_647;
const MAX_PROBE_PROMPT = 8000;
const PROBE_TIMEOUT_MS = 20_000;
const MAX_PROBE_TIMEOUT_MS = 120_000;

interface HeadlessRunService extends Pick<
  WorkspaceService,
  'resolveRuntimeWorkspace' | 'resolveDefaultAgentId' | 'computeSpawnPlan' | 'conversations'
> {
  registry: Pick<WorkspaceRegistry, 'get'>;
  sessionRegistry: Pick<SessionRegistry, 'get'>;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
  adapters: Pick<AdapterRegistry, 'get'>;
  pool: { get(recordId: string): { pid: number; startedAt: number } | undefined };
  executions: Pick<WorkspaceService['executions'], 'runNewSession' | 'runProbe' | 'dispatch'>;
}

/**
 * Too large a number is cut to max, and anything unusable counts as not given: for a probe 300000
 * becomes 120000, while 0, NaN and '5000' give undefined.
 */
const positive = (value: unknown, max: number): number | undefined =>
  typeof value === 'number' && value > 0 ? Math.min(value, max) : undefined;

/**
 * The text comes back untrimmed, and a length of exactly max passes. The caller decides what is
 * blank: a run also refuses a prompt of spaces only, a probe just the empty text.
 */
function promptOf(value: unknown, max: number, isBlank: (text: string) => boolean): string {
  if (typeof value !== 'string' || isBlank(value)) throw refusal(400, 'prompt_required');
  if (value.length > max) throw refusal(400, 'prompt_too_long', `max ${max} chars`);
  return value;
}

/** Runs of agents without a terminal, and trials of a Session's agent. Mounted under `/api/workspaces`. */
export function headlessRunRoutes({ service, log }: { service: HeadlessRunService; log: Pick<StructuredLogger, 'info' | 'error'> }) {
  const { resumeRegistry, sessionRegistry, adapters, executions } = service;

  // The Workspace's own headless agent comes first, but only if its adapter is an agent runtime.
  // Otherwise the service's default counts; that may be undefined, which adapterOf turns into a
  // refusal.
  async function defaultAgent(workspace: WorkspaceMeta, settings: WorkspaceRuntimeSettings | undefined): Promise<string | undefined> {
    const own = adapters.get(resolveWorkspaceRuntimeAgent(settings, 'headless') ?? '');
    return isAgentRuntime(own) ? own.id : service.resolveDefaultAgentId(workspace);
  }

  function adapterOf(agent: string | undefined): CliAdapter {
    if (agent === undefined) throw refusal(400, 'no_agent_runtime', 'no agent runtime is registered');
    const adapter = adapters.get(agent);
    if (adapter === undefined) throw refusal(400, 'unknown_agent', `no adapter: ${agent}`);
    if (adapter.composeHeadlessCommand === undefined) {
      throw refusal(400, 'no_headless', `adapter "${adapter.id}" has no headless mode`);
    }
    return adapter;
  }

  // An unknown record is the caller's mistake and gives 404. A record whose adapter isn't
  // registered gives 500, since the agent's name comes from stored data and not from the request.
  async function sessionOf(workspace: WorkspaceMeta, recordId: string): Promise<{ record: SessionRecord; adapter: CliAdapter }> {
    const record = sessionRegistry.get(workspace.id, recordId);
    if (record === undefined) throw refusal(404, 'session_not_found');
    const adapter = adapters.get(record.agent);
    if (adapter === undefined) throw refusal(500, 'unknown_agent', `record references unknown adapter: ${record.agent}`);
    return { record, adapter };
  }

  // Gives a handler for catch that throws on every path, so a value awaited behind it is a
  // successful result. Expected refusals go out without a log entry here; the rest are logged with
  // about and answered with 500 and the given code.
  const failureOf = (code: 'headless_failed' | 'probe_failed', about: { agent: string }) => (err: unknown) => {
    const answer = refusalOf(err, about.agent);
    if (answer !== undefined) throw answer;
    log.error(`workspace.${code}`, { ...about, err });
    throw refusal(500, code, errorMessage(err));
  };

  return new Hono()
    .onError(answerSessionError)
    .post('/:id/headless', async (c) => {
      const { id } = validIds(c.req.param());
      const body = await safeJson(c);
      const prompt = promptOf(body['prompt'], MAX_PROMPT, (text) => text.trim() === '');
      const resumeId = validId(body['resumeId']) ? body['resumeId'] : undefined;
      const workspace = workspaceToWorkIn(service, id, resumeId, 'workspace_not_found');
      const identity = resumeId === undefined ? undefined : resumeRegistry.get(resumeId);
      if (resumeId !== undefined && identity === undefined) throw refusal(404, 'resume_not_found');
      // The resume registry is asked without a Workspace, so an identity from another one can turn
      // up and has to be refused.
      if (identity !== undefined && identity.wsId !== id) throw refusal(409, 'resume_wrong_workspace');
      const wait = body['wait'] === true;
      // Waiting goes through runNewSession, which gets no resumeId; without this refusal the
      // caller would get a new Session instead of the resumed one.
      if (wait && resumeId !== undefined) {
        throw refusal(400, 'resume_requires_async', 'resumed turns are recorded runs; omit wait:true');
      }
      const wished = typeof body['agent'] === 'string' && body['agent'] !== '' ? body['agent'] : undefined;
      // A resumed run can take its agent from the identity, so the settings are read only for a
      // new Session.
      const settings = identity === undefined ? await readStartSettings(workspace) : undefined;
      const adapter = adapterOf(wished ?? identity?.agent ?? (await defaultAgent(workspace, settings)));
      const timeoutMs = positive(body['timeoutMs'], MAX_TIMEOUT_MS);
      const about = { id, agent: adapter.id };
      log.info('workspace.headless_started', { ...about, promptLen: prompt.length, timeoutMs, wait });
      const run = { workspace, adapter, prompt, timeoutMs, callerGone: c.req.raw.signal };
      if (wait) {
        const origin = { kind: 'user', entry: 'headless-api-wait' } as const;
        const { isUnread: _, ...result } = await executions.runNewSession({ ...run, origin }).catch(failureOf('headless_failed', about));
        return c.json(result);
      }
      const origin = { kind: 'user', entry: 'headless-api' } as const;
      // Only a new Session is given a creator; for a resumed one the field stays undefined.
      const createdBy = resumeId === undefined ? ({ kind: 'headless', surface: 'api' } as const) : undefined;
      const started = await executions.dispatch({ ...run, origin, resumeId, createdBy }).catch(failureOf('headless_failed', about));
      // Sent once the dispatch is through, without the result of the run. status stands last so
      // that it wins over a field of that name in started.
      return c.json({ ...started, status: 'running' }, 202);
    })
    .post('/:id/sessions/:sid/probe', async (c) => {
      const { id, sid: recordId } = validIds(c.req.param());
      const body = await safeJson(c);
      const prompt = promptOf(body['prompt'], MAX_PROBE_PROMPT, (text) => text === '');
      const wished = parseResumeIntent(body['resume']);
      // The record may be missing here, which leaves the resume id undefined. sessionOf gives the
      // 404 afterwards, so an unknown Workspace is reported before an unknown Session.
      const workspace = workspaceToWorkIn(service, id, sessionRegistry.get(id, recordId)?.resumeId, 'workspace_not_found');
      const { record, adapter } = await sessionOf(workspace, recordId);
      if (service.pool.get(record.id) !== undefined) {
        throw refusal(409, 'session_live', 'pause the live PTY before probing — they would race on the transcript');
      }
      // 'auto' can be worked out only now that the record is known. Undefined means 'fresh' and is
      // passed on as it is.
      const resume = wished === 'auto' ? service.conversations.resumeIntentOf(record) : wished;
      const timeoutMs = positive(body['timeoutMs'], MAX_PROBE_TIMEOUT_MS) ?? PROBE_TIMEOUT_MS;
      const about = { id, sessionId: recordId, agent: adapter.id };
      log.info('workspace.probe_started', { ...about, promptLen: prompt.length, timeoutMs, resumeMode: resumeModeOf(resume) });
      const origin = { kind: 'user', entry: 'diagnostic-probe' } as const;
      return c.json(
        await executions.runProbe({ workspace, adapter, prompt, resume, timeoutMs, origin }).catch(failureOf('probe_failed', about)),
      );
    })
    .get('/:id/sessions/:sid/diagnostics', async (c) => {
      const { id, sid: recordId } = validIds(c.req.param());
      const workspace = runtimeWorkspace(service, id, 'workspace_not_found');
      const { record, adapter } = await sessionOf(workspace, recordId);
      const identity = resumeRegistry.get(record.resumeId);
      // Takes the same resume intent as a probe with 'auto', so wouldResume shows what such a
      // probe would go by.
      const plan = service.computeSpawnPlan(workspace, adapter, service.conversations.resumeIntentOf(record));
      const { state, agent, resumeHint = null, lastActiveAt, createdAt, resumeId } = record;
      const terminal = service.pool.get(record.id);
      // This agentSessionId is the plan's, while the live part of the answer has the one from the
      // resume registry. The two come from different sources and need not agree.
      const { resumeMode: mode, agentSessionId: nativeSessionId, composedCommand, spawnCwd, envPWD } = plan;
      return c.json({
        workspace: { id: workspace.id, dir: workspace.dir },
        record: { id: record.id, state, agent, resumeHint, lastActiveAt, createdAt },
        live: terminal ? { pid: terminal.pid, startedAt: terminal.startedAt, agentSessionId: identity?.agentSessionId ?? null } : null,
        adapter: { id: adapter.id, capabilities: adapter.capabilities },
        transcript: { projectKey: plan.projectKey, dir: plan.transcriptDir, ...(await filesOf(plan.transcriptDir)) },
        wouldResume: { mode, resumeId, nativeSessionId, composedCommand, spawnCwd, envPWD },
      });
    });
}

/** The answer for an expected reason why an agent can't start; undefined for an unexpected failure. */
function refusalOf(error: unknown, agent: string): Error | undefined {
  if (error instanceof SessionRuntimeBindingError) return credentialRefusal(error, agent);
  // An ExecutionError with another code goes on to the checks below; if none fits, failureOf logs
  // it and answers 500.
  if (error instanceof ExecutionError && error.code === 'session_busy') return sessionBusyError();
  if (error instanceof TakeoverError) return refusal(409, error.code, error.message);
  if (error instanceof HeadlessCapacityError) return refusal(429, error.code, error.message);
  // 'not_found' is 404 here, while dispatchRefusal answers the same code with 409.
  if (error instanceof HeadlessResumeError) return refusal(error.code === 'not_found' ? 404 : 409, `resume_${error.code}`, error.message);
  return error instanceof SessionAdmissionError ? blockedRefusal(error) : undefined;
}

/**
 * Undefined in the result stands for 'fresh', which is why 'auto' stays a word until a record is
 * at hand. The pattern wants at least 8 characters, more than any of the three words has: 'abc' is
 * refused, 'abcd-1234' is taken as a session id. Null is refused too.
 */
function parseResumeIntent(value: unknown): ResumeIntent | 'auto' | undefined {
  if (value === undefined || value === 'auto') return 'auto';
  if (value === 'fresh') return undefined;
  if (value === 'last') return 'last';
  if (typeof value === 'string' && /^[A-Za-z0-9._-]{8,128}$/.test(value)) return { agentSessionId: value };
  throw refusal(400, 'bad_request', 'resume must be "auto", "fresh", "last", or an agent session id');
}

/** What lies in the directory of an agent's transcripts. */
async function filesOf(directory: string | undefined) {
  // Undefined stands for a directory that is unknown or can't be read, and becomes exists: false.
  // An empty directory gives an empty list and exists: true.
  const names = directory === undefined ? undefined : await readdir(directory).catch(() => undefined);
  const files = await Promise.all(
    (names ?? []).map(async (name) => {
      // An entry can vanish between readdir and stat. It then gives an empty list, which flat()
      // removes, instead of failing the whole report.
      const stats = await stat(join(directory ?? '', name)).catch(() => undefined);
      return stats === undefined ? [] : [{ name, size: stats.size, mtime: stats.mtime.toISOString() }];
    }),
  );
  return { exists: names !== undefined, files: files.flat() };
}
