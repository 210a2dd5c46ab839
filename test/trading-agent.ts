import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import { createUTAClient } from '@corvask/uta-protocol/uta-client.ts';
import { Hono } from 'hono';
import { utaConfigSchema } from '#src/core/accounts.ts';
import type { TradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { listen } from '#src/core/listen.ts';
import { ToolCenter } from '#src/core/tool-center.ts';
import { extractMcpShape, wrapToolExecute } from '#src/core/tool-execution.ts';
import { liteUnavailableReason, readonlyMutationReason, type TradingModePolicy } from '#src/services/trading-mode.ts';
import { UTAManagerSDK } from '#src/services/uta-client/uta-manager-sdk.ts';
import { createTradeReports } from '#src/tool/trade-report.ts';
import { createTradingTools } from '#src/tool/trading.ts';
import { CONNECT_GRACE_MS } from '#uta/domain/trading/broker-connection.ts';
import { MockBroker } from '#uta/domain/trading/brokers/mock/mock-broker.ts';
import { FxService } from '#uta/domain/trading/fx-service.ts';
import { createSnapshotService } from '#uta/domain/trading/snapshot/snapshot-service.ts';
import { endsWithin } from '@corvask/base/time-limit.ts';
import { UTAManager } from '#uta/domain/trading/uta-manager.ts';
import { createUTAApp } from '#uta/http/uta-app.ts';

export interface TradingAgentOptions {
  /** By id; the members replace those of the account's simulated broker. */
  accounts?: Record<string, Partial<IBroker> & { asVendor?: boolean; keyless?: boolean; enabled?: boolean }>;
  allowAiTrading?: () => boolean;
  /** Of the agents that `call` names. */
  isAtWork?: (author: string) => boolean;
  approvalChats?: string[];
  tradingMode?: TradingMode;
  /** Runs before the service sees a request: its method and path. An answer takes the service's place. */
  onRequest?: (request: string) => unknown;
}

/** An agent with the trading tools, and the trading service that they reach over HTTP. */
export async function tradingAgent({ accounts = { paper: {} }, tradingMode = 'pro', ...options }: TradingAgentOptions = {}) {
  const home = await tempHome();
  const brokers = new Map<string, MockBroker>();
  const loadBrokerEngine = async () => ({
    configSchema: MockBroker.configSchema,
    createBroker: (account: { id: string; label: string; brokerConfig: unknown }) => {
      const { asVendor: _, keyless: __, enabled: ___, ...members } = accounts[account.id] ?? {};
      const broker = Object.assign(MockBroker.fromConfig(account), members);
      brokers.set(account.id, broker);
      return broker;
    },
  });
  const log = { info: () => {}, warn: () => {}, error: () => {} };
  const fxService = new FxService({ warn: () => {} });
  // Tests neither wait for silent brokers nor want them given up half-way.
  const clock: Clock = { ...systemClock, after: (ms, task) => systemClock.after(ms < 20_000 ? ms / 100 : ms, task) };
  const utaManager = new UTAManager({ home: home.root, clock, log, loadBrokerEngine, fxService });
  for (const [id, { asVendor = true, keyless = false, enabled = true }] of Object.entries(accounts)) {
    if (!enabled) continue;
    const account = await utaManager.initUTA(utaConfigSchema.parse({ id, presetId: 'mock-simulator', asVendor, keyless }));
    await endsWithin(account.connection.connect(), CONNECT_GRACE_MS, clock);
  }
  const snapshotService = createSnapshotService({ utaManager, home: home.root });
  const service = createUTAApp({ startedAt: '', project: 'own', utaManager, fxService, snapshotService, loadBrokerEngine });

  const requests: string[] = [];
  const recorded = new Hono().all('*', async (c) => {
    const request = `${c.req.method} ${c.req.path.replace('/api/trading/', '')}`;
    requests.push(request);
    const answer = await options.onRequest?.(request);
    return answer instanceof Response ? answer : service.fetch(c.req.raw);
  });
  const server = await listen(recorded, { host: '127.0.0.1', port: 0 });

  const policy: TradingModePolicy = { mode: tradingMode, source: 'config', envLocked: false, hasUTAConfig: true };
  const manager = new UTAManagerSDK({
    client: createUTAClient({ baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, project: 'own' }),
    unavailableReason: async () => liteUnavailableReason(policy),
    readonlyMutationReason: async () => readonlyMutationReason(policy),
    readAccounts: async () => Object.entries(accounts).map(([id, { enabled = true }]) => ({ id, enabled })),
    restartService: async () => ({ triggered: false, ready: false }),
  });
  const reports: string[] = [];
  const tradeReports = createTradeReports({ dir: home.path('reports'), manager, tellOwner: async (body) => reports.push(body) });
  const tools = new ToolCenter(async () => []);
  tools.register(
    createTradingTools(manager, async () => options.allowAiTrading?.() ?? false, {
      reports: tradeReports,
      ...(options.isAtWork && { isAtWork: options.isAtWork }),
      approvalChats: async () => options.approvalChats ?? [],
    }),
    'trading',
  );

  return {
    utaManager,
    fxService,
    /** The runtime's side of it. */
    client: manager,
    tools,
    /** What the owner was told of trades that he had not seen before. */
    reports,
    tradeReports,
    /** What reached the service, in order. */
    requests,
    broker(id = 'paper'): MockBroker {
      const broker = brokers.get(id);
      if (broker === undefined) throw new Error(`There is no account ${id}`);
      return broker;
    },
    /** Calls a tool as the gateways do; gives the decoded result, or the text of the error. Without `by`, it is the owner who calls. */
    call: async (name: string, args: object = {}, by?: string): Promise<Answer> => {
      const tool = tools.get(name);
      if (tool === undefined) throw new Error(`There is no tool ${name}`);
      const checked = extractMcpShape(tool).safeParse(args);
      if (!checked.success) return `Validation failed: ${checked.error.issues.map(({ message }) => message).join(', ')}`;
      const { content, isError } = await wrapToolExecute(tool)(checked.data, { by });
      const [block] = content;
      if (block?.type !== 'text') throw new Error('The tool gave no text');
      return isError ? block.text : JSON.parse(block.text);
    },
    async [Symbol.asyncDispose]() {
      const closed = once(server, 'close');
      server.close();
      server.closeAllConnections(); // clients keep theirs open
      await closed;
      await utaManager.closeAll();
      await home[Symbol.asyncDispose]();
    },
  };
}

// What the tests look at is compared as a whole.
// oxlint-disable-next-line typescript/no-explicit-any
type Answer = any;
