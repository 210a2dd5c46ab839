import { Hono } from 'hono';
import { errorMessage } from '@corvask/base/error-code.ts';
import { refusal, safeJson } from '../../core/http-error.ts';
import { longAnswer } from '../../core/long-answer.ts';
import { isAgentRuntime } from '../../workspaces/adapter-registry.ts';
import type { WebLaunchOptions } from '../../workspaces/service/interactive-sessions.ts';
import { SESSIONS_PER_WORKSPACE } from '../../workspaces/service/public-view.ts';
import type { SessionRecord } from '../../workspaces/session-record.ts';
import { MANAGER_SYSTEM_PROMPT, managerSkillPath, managerTerminalPrompt } from '../../workspaces/workspace-manager.ts';
import { isAvailable } from '../../workspaces/sessions/resume-registry.ts';
import type { SessionRouteOptions } from './session-service.ts';
import { launchChoiceOf, parseSeedPrompt, startedSession } from './session-request.ts';

/**
 * Every Web conversation of the Workspace Manager starts with these. The surface cannot show an agent's own question whether it
 * may trust the directory, so opening it counts as the owner's approval.
 */
export const managerWebOptions = (appHome: string): WebLaunchOptions => ({
  appendSystemPrompt: MANAGER_SYSTEM_PROMPT,
  skills: [managerSkillPath(appHome)],
  approveProject: true,
});

/** The Sessions that look after all workspaces. Mounted under `/api/workspaces`, before the routes of one workspace. */
export function workspaceManagerRoutes({ service, appHome, log }: SessionRouteOptions) {
  const { managerWorkspace: manager, sessionRegistry, resumeRegistry } = service;
  const { id, tag } = manager;

  function isListed({ resumeId }: SessionRecord): boolean {
    const identity = resumeRegistry.get(resumeId);
    return identity === undefined || isAvailable(identity);
  }

  /** With all of its Sessions, or those that run and the newest ones, whose list then goes on after `before`. */
  function publicManager(limit = Infinity) {
    service.refreshSessionTitles(manager).catch((err: unknown) => log.warn('session_title.refresh_failed', { wsId: id, err }));
    const { items, before } = sessionRegistry.firstPageOf(id, limit, isListed);
    return { id, tag, activeWorkspaceCount: service.registry.list().length, sessions: items.map(service.publicSession), before };
  }

  return new Hono()
    .get('/manager', (c) => longAnswer({ manager: publicManager(c.req.query('brief') === '1' ? SESSIONS_PER_WORKSPACE : undefined) }))
    .post('/manager/quick-start', async (c) => {
      const body = await safeJson(c);
      const prompt = parseSeedPrompt(body['prompt']);
      if (prompt === undefined) throw refusal(400, 'prompt_required');
      const { selection, agentId = await service.resolveDefaultAgentId(manager) } = launchChoiceOf(body);
      if (agentId === undefined) throw refusal(400, 'no_agent_runtime', 'no agent runtime is registered');
      const adapter = service.adapters.get(agentId);
      if (adapter === undefined) throw refusal(400, 'unknown_agent', `no adapter: ${agentId}`);
      if (!isAgentRuntime(adapter)) throw refusal(400, 'unsupported_agent_runtime', `${agentId} is not an agent runtime`);

      const origin = { kind: 'user', entry: 'manager-quick-start' } as const;
      const isPi = agentId === 'pi';
      const started = await service.sessionStart.spawnInteractiveSession(manager, {
        origin,
        agentId,
        selection,
        title: prompt,
        createdBy: { kind: 'interactive', surface: 'manager' },
        ...(!isPi && { initialPrompt: managerTerminalPrompt(prompt) }),
      });
      const record = startedSession(service, id, started.sessionId, 'manager Session record is missing');
      let snapshot = null;
      if (isPi) {
        try {
          await service.executions.openWebSession(manager, record, origin, managerWebOptions(appHome));
          snapshot = await service.web.prompt(record.id, prompt);
        } catch (error) {
          throw refusal(500, 'manager_start_failed', errorMessage(error));
        }
      }
      return c.json({ manager: publicManager(), session: service.publicSession(record), snapshot }, 201);
    });
}
