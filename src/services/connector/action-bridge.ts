// Fetches what the owner asked for in chat and has it carried out, one request of a kind at a time. The connector service keeps
// the requests and gives out unfinished ones again, so nothing is stored here.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { ConnectorClaim, ConnectorClient } from '@corvask/connector-protocol/connector-client.ts';
import { readConnectorServiceEnabled } from '../../core/connector-config.ts';
import type { InboxStore } from '../../core/inbox-store.ts';
import { createPump } from '../../core/pump.ts';
import { createFileRequests } from './file-requests.ts';
import type { ReportWorkspaces } from './report-files.ts';
import { createUtaRequests, type UtaRequestOptions } from './uta-approvals.ts';

const intervalMs = 1500;

export interface ActionBridgeOptions extends Pick<UtaRequestOptions, 'accounts' | 'tradingModePolicy' | 'heldUpPlan'> {
  home: string;
  inboxStore: Pick<InboxStore, 'get'>;
  workspaces: ReportWorkspaces;
  client: ConnectorClient;
  clock?: Clock;
  warn?: (line: string) => void;
}

/** Gives the way to stop, which waits for the requests that are being carried out. */
export function startConnectorActionBridge(options: ActionBridgeOptions): { stop: () => Promise<void> } {
  const { home, client, clock = systemClock, warn = console.warn } = options;
  const warnFilesFailed = (text: string) => warn(`[connector] Inbox file request failed: ${text}`);
  const warnUtaFailed = (text: string) => warn(`[connector] UTA review request failed: ${text}`);
  const handlers = [
    requestHandler({
      claim: () => client.claimActions(),
      ack: client.ackActions,
      release: client.releaseActions,
      fulfil: createFileRequests({ ...options, clock, warn: warnFilesFailed }),
      onFailure: warnFilesFailed,
    }),
    requestHandler({
      claim: () => client.claimUtaActions(),
      ack: client.ackUtaActions,
      release: client.releaseUtaActions,
      fulfil: createUtaRequests({ ...options, clock, warn: warnUtaFailed }),
      onFailure: warnUtaFailed,
    }),
  ];
  // Both kinds run side by side: an approval is valid for a minute, and must not wait for files on their way to a slow chat.
  const pumps = handlers.map((work) =>
    createPump({
      name: 'connector-actions',
      every: intervalMs,
      errorBackoffMs: [intervalMs],
      clock,
      async onTick() {
        // The settings page says when the switch can't be read.
        if (await readConnectorServiceEnabled(home).catch(() => false)) await work();
      },
    }),
  );
  for (const pump of pumps) {
    pump.start();
    void pump.runNow();
  }
  return {
    async stop() {
      await Promise.all(pumps.map((pump) => pump.stop()));
    },
  };
}

interface RequestKind<T extends { requestId: string }> {
  claim: () => Promise<ConnectorClaim<T>>;
  ack: (claimId: string, ids: readonly string[]) => Promise<void>;
  release: (claimId: string, ids: readonly string[]) => Promise<void>;
  /** Whether the request is finished. One for "later" stays lent, and comes back when its time is over. */
  fulfil: (request: T) => Promise<boolean | 'later'>;
  onFailure: (text: string) => void;
}

/** Handles one kind of request. An error that repeats is logged once. */
function requestHandler<T extends { requestId: string }>({ claim, ack, release, fulfil, onFailure }: RequestKind<T>): () => Promise<void> {
  let trouble = '';
  return async () => {
    try {
      const { claimId, items } = await claim();
      const finished: string[] = [];
      const unfinished: string[] = [];
      for (const request of items) {
        const isFinished = await fulfil(request).catch((error: unknown) => onFailure(errorMessage(error)));
        if (isFinished !== 'later') (isFinished ? finished : unfinished).push(request.requestId);
      }
      if (finished.length > 0) await ack(claimId, finished);
      if (unfinished.length > 0) await release(claimId, unfinished);
      trouble = '';
    } catch (error) {
      const text = errorMessage(error);
      if (text !== trouble) onFailure(text);
      trouble = text;
    }
  };
}
