import { errorMessage } from '@corvask/base/error-code.ts';
import { refusal, type HttpError } from '../../core/http-error.ts';
import { isAgentRuntime } from '../../workspaces/adapter-registry.ts';
import {
  createSessionRuntimeBinding,
  SessionRuntimeBindingError,
  type SessionRuntimeBinding,
} from '../../workspaces/launch/session-runtime-binding.ts';
import type { WorkspaceMeta } from '../../workspaces/lifecycle/workspace-registry.ts';
import type { SessionRouteOptions } from './session-service.ts';
import { parseAiChoice } from './session-request.ts';

/**
 * Chooses the AI access of a resting Session anew, and gives it. Nothing can start in the Session meanwhile, so the next start
 * uses what the page shows. `busy` is the answer when something runs in it or starts.
 */
export async function changeSessionRuntime(
  { service, home, log }: SessionRouteOptions,
  workspace: WorkspaceMeta,
  session: { resumeId: string; agent: string },
  choice: unknown,
  busy: HttpError,
): Promise<SessionRuntimeBinding> {
  const { agent, resumeId } = session;
  if (!service.claimUnusedSession(resumeId)) throw busy;
  using held = new DisposableStack();
  held.defer(() => service.releaseResume(resumeId));
  const adapter = service.adapters.get(agent);
  if (!isAgentRuntime(adapter)) {
    throw refusal(400, 'runtime_selection_unsupported', `Session runtime "${agent}" does not support managed AI configuration`);
  }
  const selection = parseAiChoice(choice);
  try {
    const runtime = await createSessionRuntimeBinding({ adapter, selection, home });
    await service.replaceSessionRuntime(workspace, adapter, resumeId, runtime);
    return runtime.binding;
  } catch (err) {
    if (err instanceof SessionRuntimeBindingError) throw refusal(400, err.code, err.message);
    log.warn('session_runtime.replace_failed', { wsId: workspace.id, resumeId, agent, err });
    throw refusal(500, 'session_runtime_update_failed', errorMessage(err));
  }
}
