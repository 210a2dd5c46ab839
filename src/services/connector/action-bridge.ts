// Fetches what the owner asked for in chat and has it carried out, one request of a kind at a time. The service lends each request
// and takes back what is not settled, so nothing is kept here.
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

export interface ActionBridgeOptions extends Pick<UtaRequestOptions, 'accounts' | 'tradingModePolicy'> {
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
  const filesFailed = (text: string) => warn(`[connector] Inbox file request failed: ${text}`);
  const utaFailed = (text: string) => warn(`[connector] UTA review request failed: ${text}`);
  const phases = [
    phase({
      claim: () => client.claimActions(),
      ack: client.ackActions,
      release: client.releaseActions,
      fulfil: createFileRequests({ ...options, clock, warn: filesFailed }),
      failed: filesFailed,
    }),
    phase({
      claim: () => client.claimUtaActions(),
      ack: client.ackUtaActions,
      release: client.releaseUtaActions,
      fulfil: createUtaRequests({ ...options, clock, warn: utaFailed }),
      failed: utaFailed,
    }),
  ];
  // Each by itself: an approval holds for a minute, and must not wait for files on their way to a slow chat.
  const pumps = phases.map((work) =>
    createPump({
      name: 'connector-actions',
      every: intervalMs,
      errorBackoffMs: [intervalMs],
      clock,
      async onTick() {
        // A switch that cannot be read is told by the settings page.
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

interface Phase<T extends { requestId: string }> {
  claim: () => Promise<ConnectorClaim<T>>;
  ack: (claimId: string, ids: readonly string[]) => Promise<void>;
  release: (claimId: string, ids: readonly string[]) => Promise<void>;
  /** Whether the request is finished. One for "later" stays lent, and comes back when its time is over. */
  fulfil: (request: T) => Promise<boolean | 'later'>;
  failed: (text: string) => void;
}

/** One kind of request. Its trouble is told once for as long as it stays the same, and keeps no other kind waiting. */
function phase<T extends { requestId: string }>({ claim, ack, release, fulfil, failed }: Phase<T>): () => Promise<void> {
  let trouble = '';
  return async () => {
    try {
      const { claimId, items } = await claim();
      const finished: string[] = [];
      const left: string[] = [];
      for (const request of items) {
        const isFinished = await fulfil(request).catch((error: unknown) => failed(errorMessage(error)));
        if (isFinished !== 'later') (isFinished ? finished : left).push(request.requestId);
      }
      if (finished.length > 0) await ack(claimId, finished);
      if (left.length > 0) await release(claimId, left);
      trouble = '';
    } catch (error) {
      const text = errorMessage(error);
      if (text !== trouble) failed(text);
      trouble = text;
    }
  };
}
