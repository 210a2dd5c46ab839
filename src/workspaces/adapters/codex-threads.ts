import { asRecord } from '@corvask/base/is-record.ts';
import type { AdapterLaunchContext } from '../cli-adapter.ts';
import { queryAgent } from '../launch/agent-query.ts';
import { asText } from './agent-json.ts';

/**
 * Codex goes on with a conversation only with the model provider that it was begun with: it refuses any other, or uses the old
 * one without a word. A copy of the conversation can have another. Gives the id of the one that fits the `command`'s provider.
 */
export function adoptThread(command: string[], { cwd, env }: AdapterLaunchContext, threadId: string): Promise<string> {
  let provider = '';
  return queryAgent<string>({
    argv: command,
    cwd,
    env,
    timeoutMs: 60_000,
    initial: { id: 1, method: 'initialize', params: { clientInfo: { name: 'brivora', title: 'Brivora', version: '1' }, capabilities: {} } },
    onFrame({ id, result, error }, send) {
      const failure = asText(asRecord(error)?.['message']);
      if (failure !== undefined) throw new Error(`Codex cannot take this conversation over to another AI access: ${failure}`);
      const { config, thread } = asRecord(result) ?? {};
      if (id === 1) {
        send({ method: 'initialized', params: {} });
        send({ id: 2, method: 'config/read', params: {} });
      } else if (id === 2) {
        provider = asText(asRecord(config)?.['model_provider']) ?? 'openai';
        send({ id: 3, method: 'thread/read', params: { threadId } });
      } else if (id === 3) {
        if (asRecord(thread)?.['modelProvider'] === provider) return threadId;
        const access = { approvalPolicy: 'never', sandbox: 'danger-full-access' };
        send({ id: 4, method: 'thread/fork', params: { threadId, modelProvider: provider, cwd, ...access, excludeTurns: true } });
      } else if (id === 4) {
        return asText(asRecord(thread)?.['id']);
      }
      return undefined;
    },
  });
}
