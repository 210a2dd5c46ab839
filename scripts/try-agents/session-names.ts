// How the user of an agent gives a conversation its title, for agents that make none for a headless run.
import type { CliAdapter } from '#src/workspaces/cli-adapter.ts';
import { queryAgent, type AgentQuery } from '#src/workspaces/launch/agent-query.ts';
import type { AgentStage } from './agent-stage.ts';

type Exchange = Pick<AgentQuery<true>, 'initial' | 'onFrame'>;

/**
 * Keyed by adapter id. An id without an entry makes `nameSession` spend a turn with `--name`
 * instead.
 */
const exchanges: Record<string, (agentSessionId: string, name: string) => Exchange> = {
  codex: (threadId, name) => ({
    initial: { id: 'init', method: 'initialize', params: { clientInfo: { name: 'brivora', version: '1' } } },
    onFrame: ({ id, error }, send) => {
      if (error) throw new Error(JSON.stringify(error));
      // The name can be set only after the handshake, so the answer to `init` triggers both
      // messages. That frame still gives undefined; true comes with the answer to `name`.
      if (id === 'init') {
        send({ method: 'initialized' });
        send({ id: 'name', method: 'thread/name/set', params: { threadId, name } });
      }
      return id === 'name' || undefined;
    },
  }),
  omp: (_sessionId, name) => ({
    initial: { id: 'name', type: 'set_session_name', name },
    // Frames with another id, and an answer without `success: true`, give undefined and so don't
    // count as done.
    onFrame: ({ id, success }) => (id === 'name' && success === true) || undefined,
  }),
};

export async function nameSession(adapter: CliAdapter, stage: AgentStage, agentSessionId: string, name: string): Promise<void> {
  const exchange = exchanges[adapter.id];
  if (exchange === undefined) {
    await stage.turn('One with a name', { agentSessionId }, ['--name', name]);
    return;
  }
  const context = await stage.composeLaunch({ agentSessionId });
  // The launch is composed for the session to be named, so the program that gets the request has
  // that conversation open.
  const argv = adapter.composeWebCommand?.([], context) ?? [];
  await queryAgent<true>({ argv, cwd: context.cwd, env: context.env, ...exchange(agentSessionId, name) });
}
