import { Hono, type Context } from 'hono';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import * as z from 'zod';
import { foreignWork } from '../../core/foreign-work.ts';
import { longAnswer } from '../../core/long-answer.ts';
import { readOptionalJson, refusal, safeJson } from '../../core/http-error.ts';
import { prepareAgentRuntimeWorkspace } from '../../workspaces/adapter-registry.ts';
import { SessionRuntimeBindingError } from '../../workspaces/launch/session-runtime-binding.ts';
import { wordsOfAgent } from '../../workspaces/late-words.ts';
import { EARLIER_LEFT_OUT } from '../../workspaces/service/recent-messages.ts';
import { failureText } from '../../workspaces/sessions/dispatch-delivery.ts';
import { HeadlessResumeError } from '../../workspaces/sessions/resume-claims.ts';
import type { SessionRecord } from '../../workspaces/session-record.ts';
import { SessionAdmissionError } from '../../workspaces/sessions/launch-block.ts';
import { headlessLogPaths } from '../../workspaces/headless/task-registry.ts';
import type { WebSessionMessage } from '../../workspaces/web-session/web-message.ts';
import type { WebSessionSnapshot } from '../../workspaces/web-session/web-transport.ts';
import { pausedError, sessionBusyError, sessionInUseError } from '../../workspaces/sessions/session-start-error.ts';
import type { SessionRouteOptions } from './session-service.ts';
import { assertAvailable, blockedRefusal, credentialRefusal } from './session-refusals.ts';
import { parseAiChoice, sessionNamed, startedSession } from './session-request.ts';
import { managerWebOptions } from './workspace-manager.ts';
import { runtimeWorkspace } from './workspace-request.ts';

const responseSchema = z.object({ requestId: z.string().min(1), optionId: z.string(), text: z.string().optional() });

const MAX_SHOWN_RUNS = 10;

/** A Session shown as a chat. Mounted under `/api/workspaces`. */
export function webConversationRoutes({ service, appHome, log }: SessionRouteOptions) {
  const { web } = service;

  /** The action has happened, so a failure to store the state is no error for the page. */
  const markActive = ({ wsId, id }: SessionRecord) =>
    service.sessionRegistry.update(wsId, id, { lastActiveAt: new Date().toISOString() }).catch((err: unknown) => {
      log.warn('web_session.activity_not_recorded', { wsId, recordId: id, err });
    });

  function openFailure({ id, wsId, agent }: SessionRecord, error: unknown): Error {
    if (error instanceof SessionAdmissionError) return blockedRefusal(error);
    if (error instanceof SessionRuntimeBindingError) return credentialRefusal(error, agent);
    const isTaken = error instanceof HeadlessResumeError || errorCode(error) === 'handoff_in_progress';
    if (isTaken) return sessionBusyError(errorMessage(error));
    const paused = pausedError(error);
    if (paused !== undefined) return paused;
    if (web.get(id) !== null) return refusal(400, 'web_open_failed', errorMessage(error));
    log.error('web_session.open_failed', { wsId, recordId: id, err: error });
    return refusal(500, 'web_open_failed', errorMessage(error));
  }

  /** Does something in a live conversation; `error` is the answer when it fails. */
  async function changeConversation(error: string, recordId: string, c: Context, task: () => Promise<WebSessionSnapshot>) {
    try {
      const snapshot = await task();
      return { ok: true, snapshot: web.get(recordId, revisionIn(c, 'since')) ?? snapshot };
    } catch (err) {
      throw refusal(409, error, errorMessage(err));
    }
  }

  /** The newest tasks and answers of a Session that has only run in the background. */
  async function saidInRuns({ resumeId }: SessionRecord): Promise<WebSessionMessage[]> {
    const { items: runs, before } = service.headlessTasks.pageOf({ resumeId, limit: MAX_SHOWN_RUNS });
    const turns = runs.toReversed().map(async (run): Promise<WebSessionMessage[]> => {
      const { structured } = headlessLogPaths(service.headlessLogsDir, run.taskId);
      const answer = await foreignWork('readRunMessages', structured).catch(() => []);
      const hasFailed = run.status === 'failed' || run.status === 'interrupted';
      const failure = hasFailed ? [{ role: 'notice', text: failureText({ ...run, trigger: undefined }) } as const] : [];
      const isOfAgent = ['session', 'workspace'].includes(run.communication?.origin.kind ?? '');
      return [{ role: 'user', content: isOfAgent ? wordsOfAgent(run.prompt) : run.prompt }, ...answer, ...failure];
    });
    return [...(before === undefined ? [] : [EARLIER_LEFT_OUT]), ...(await Promise.all(turns)).flat()];
  }

  return (
    new Hono()
      .post('/:id/sessions/:sid/web/open', async (c) => {
        const record = sessionNamed(service, c);
        const { wsId, agent, resumeId } = record;
        assertAvailable(service.resumeRegistry.get(resumeId));
        const workspace = runtimeWorkspace(service, wsId);
        const adapter = service.adapters.get(agent);
        if (adapter === undefined) throw refusal(500, 'unknown_agent');
        if (adapter.capabilities.web === undefined || adapter.composeWebCommand === undefined) {
          const message = `${adapter.displayName} has no Web conversation surface; open it in the terminal instead`;
          throw refusal(409, 'unsupported_surface', message);
        }
        if (service.isResumeActive(resumeId)) throw sessionInUseError(service, record);
        const choice = await readOptionalJson(c).catch((error: unknown) => {
          throw error instanceof SyntaxError ? refusal(400, 'bad_request') : error;
        });
        const runtimeSelection = choice === undefined ? undefined : parseAiChoice(choice);
        try {
          const { launcherRepoRoot } = service.config;
          await prepareAgentRuntimeWorkspace(adapter, { wsId, cwd: workspace.dir, launcherRepoRoot });
          const origin = { kind: 'user', entry: runtimeSelection === undefined ? 'web-open' : 'web-reconfigure' } as const;
          const snapshot = await service.executions.openWebSession(workspace, record, origin, {
            ...(workspace.id === service.managerWorkspace.id && managerWebOptions(appHome)),
            ...(runtimeSelection && { runtimeSelection }),
          });
          const started = startedSession(service, wsId, record.id, 'the Session record is missing');
          return longAnswer({ ok: true, snapshot, session: service.publicSession(started) });
        } catch (error) {
          throw openFailure(record, error);
        }
      })
      /** What every page needs to know within seconds; other lists are fetched again when this has changed. */
      .get('/agent-requests', (c) => c.json({ requests: web.requests(), atWork: service.executions.resumeIdsAtWork() }))
      .get('/:id/sessions/:sid/web', (c) => {
        const since = revisionIn(c, 'since');
        const snapshot = web.get(sessionNamed(service, c).id, since);
        if (snapshot === null) throw refusal(409, 'web_not_running');
        const { revision } = snapshot;
        return (since ?? revisionIn(c, 'revision')) === revision ? c.json({ unchanged: true, revision }) : longAnswer({ snapshot });
      })
      /** The last messages of a chat in which no agent runs. */
      .get('/:id/sessions/:sid/web/said', async (c) => {
        const record = sessionNamed(service, c);
        return longAnswer({ messages: (await service.recentMessages.read(record)) ?? (await saidInRuns(record)) });
      })
      .post('/:id/sessions/:sid/web/prompt', async (c) => {
        const record = sessionNamed(service, c);
        const { message } = await safeJson(c);
        const { id, resumeId } = record;
        if (service.executions.takeovers.isHandingOff(resumeId) || service.isResumeActive(resumeId)) {
          throw sessionBusyError('Session configuration is changing; try again shortly');
        }
        assertAvailable(service.resumeRegistry.get(resumeId));
        if (typeof message !== 'string' || message.trim() === '') throw refusal(400, 'bad_request', 'message is required');
        const done = await changeConversation('web_prompt_failed', id, c, () => web.prompt(id, message));
        await markActive(record);
        return longAnswer(done);
      })
      .post('/:id/sessions/:sid/web/respond', async (c) => {
        const record = sessionNamed(service, c);
        const { data } = responseSchema.safeParse(await safeJson(c));
        if (data === undefined) throw refusal(400, 'bad_request', 'requestId and optionId are required');
        const done = await changeConversation('web_respond_failed', record.id, c, () =>
          web.respond(record.id, data.requestId, data.optionId, data.text),
        );
        await markActive(record);
        return longAnswer(done);
      })
      .post('/:id/sessions/:sid/web/abort', async (c) => {
        const { id } = sessionNamed(service, c);
        return longAnswer(await changeConversation('web_abort_failed', id, c, () => web.abort(id)));
      })
  );
}

/**
 * The revision of the conversation that the caller has. One that names it as `since` gets only the messages that are new or changed then,
 * as `from` tells; one that names it as `revision` gets the whole conversation, unless it has the newest.
 */
function revisionIn(c: Context, name: 'since' | 'revision'): number | undefined {
  const revision = Number.parseInt(c.req.query(name) ?? '', 10);
  return Number.isNaN(revision) ? undefined : revision;
}
