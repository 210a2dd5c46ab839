// The service without its process: real queue and routes, chats in memory, and all that it journals.
import type { Clock } from '@corvask/base/clock.ts';
import { BUILTIN_CONNECTOR_DEFINITIONS } from '@corvask/connector-protocol/connector-catalogue.ts';
import type { ConnectorAdapterConfig } from '@corvask/connector-protocol/connector-config.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect } from 'vitest';
import type { ConnectorAdapter } from '../src/core/connector-adapter.ts';
import { ConnectorRegistry } from '../src/core/connector-registry.ts';
import { createDeliveryManager, type DeliveryManagerOptions } from '../src/core/delivery-manager.ts';
import type { ConnectorIOInput } from '../src/core/io-journal.ts';
import { createConnectorWorkQueue } from '../src/core/work-queue.ts';
import { createConnectorApp } from '../src/http/connector-app.ts';
import { MemoryChat } from './memory-chat.ts';

export const botToken = 'a secret/of the bot, 1234567890';

/** What a test's chats add to the adapter in memory. */
export type AdapterExtras = Partial<Omit<ConnectorAdapter, 'id'>>;

export interface ChatServiceOptions extends Pick<DeliveryManagerOptions, 'readWorkspaceFile' | 'renderMarket'> {
  /** The connectors that are switched on and linked to the owner "1", with more settings. */
  connectors?: Record<string, ConnectorAdapterConfig['settings']>;
  extras?: AdapterExtras;
  clock?: Clock;
  /** That of an earlier service. */
  home?: Awaited<ReturnType<typeof tempHome>>;
}

export async function openChatService({
  connectors = { telegram: {} },
  extras = {},
  home: givenHome,
  ...options
}: ChatServiceOptions = {}) {
  const home = givenHome ?? (await tempHome());
  const chats = Object.fromEntries(BUILTIN_CONNECTOR_DEFINITIONS.map((definition) => [definition.id, new MemoryChat(definition)]));
  const registry = new ConnectorRegistry();
  for (const { registration } of Object.values(chats)) {
    registry.register({ ...registration, create: () => Object.assign(registration.create(), extras) });
  }
  const adapters = Object.fromEntries(
    Object.entries(connectors).map(([id, settings]): [string, ConnectorAdapterConfig] => [
      id,
      { enabled: true, settings: { botToken, ownerUserId: '1', chatId: 'chat-1', ...settings } },
    ]),
  );
  const events: ConnectorIOInput[] = [];
  /** What lies in the file, which the service reads again only when it is told to. */
  const stored = { version: 1 as const, adapters: structuredClone(adapters) };
  const manager = createDeliveryManager({
    home: home.root,
    registry,
    configuration: { version: 1, adapters },
    startedAt: '2030-01-01T00:00:00.000Z',
    recorder: { record: async (event) => void events.push(event) },
    queue: createConnectorWorkQueue({ home: home.root }),
    patchAdapter: async () => undefined,
    ...options,
  });
  const app = createConnectorApp({
    project: 'own',
    manager,
    definitions: () => registry.definitions(),
    readConfiguration: async () => structuredClone(stored),
  });
  const chat = (id = 'telegram'): MemoryChat => chats[id] ?? expect.unreachable(id);
  return {
    ...manager,
    app,
    chat,
    stored,
    events,
    /** The stages that were journaled, each with what tells it apart. */
    stages: () =>
      events.map(({ stage, payload }) => [stage, payload['reason'] ?? payload['error'] ?? payload['kind']].filter(Boolean).join(' ')),
    async call(method: string, path: string, body?: unknown, headers: Record<string, string> = {}) {
      const text = typeof body === 'string' ? body : JSON.stringify(body);
      const response = await app.request(path, { method, headers, ...(body !== undefined && { body: text }) });
      const answer = await response.text();
      return { status: response.status, body: answer.startsWith('{') ? JSON.parse(answer) : answer };
    },
    async [Symbol.asyncDispose]() {
      await manager.stop();
      if (givenHome === undefined) await home[Symbol.asyncDispose]();
    },
  };
}
