// Sends each new Inbox entry to the owner's chats, once, as soon as their service runs. When that fails, the entry is still in the Inbox.
import { errorMessage } from '@corvask/base/error-code.ts';
import type { ServerAddress } from '@corvask/base/server-address.ts';
import { MAX_CONNECTOR_ATTACHMENTS, type ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import { ConnectorRefusedError, type ConnectorClient } from '@corvask/connector-protocol/connector-client.ts';
import { connectorServiceHealthSchema, type ConnectorServiceHealth } from '@corvask/connector-protocol/connector-health.ts';
import { CONNECTOR_HEALTH_PATH, CUT_OFF_STATUS } from '@corvask/connector-protocol/connector-service.ts';
import type { InboxNotification } from '@corvask/connector-protocol/inbox-notification.ts';
import { readConnectorServiceEnabled } from '../../core/connector-config.ts';
import { createPump } from '../../core/pump.ts';
import type { InboxEntry, InboxStore } from '../../core/inbox-store.ts';
import { probeOptionalCarrier, type OptionalCarrierProbe } from '../optional-carrier.ts';
import { projectInboxAttachments, type ReportWorkspaces } from './report-files.ts';

/** The state of the connection to the chats, as the settings page shows it. */
export interface ConnectorBridgeHealth {
  enabled: boolean;
  status: 'disabled' | 'healthy' | 'degraded';
  checkedAt?: string;
  latencyMs?: number;
  service?: ConnectorServiceHealth | undefined;
  reason?: OptionalCarrierProbe<unknown>['reason'] | undefined;
  lastError?: string | undefined;
  lastAttemptAt?: string;
  lastSuccessAt?: string;
}

export interface InboxBridgeOptions {
  home: string;
  inboxStore: Pick<InboxStore, 'onAppended'>;
  workspaces: ReportWorkspaces;
  /** Where the connector service listens, and which home it must be of. */
  address: ServerAddress;
  client: Pick<ConnectorClient, 'pushInbox'>;
  /** Where the owner opens the interface from elsewhere, without a slash at its end. */
  publicUrl?: string | undefined;
  warn?: (line: string) => void;
}

/** For so long a report waits here for the service and for its ways to the chats. Then the service waits for those. */
const CHAT_WAIT_MS = 10 * 60_000;
const RETRY_MS = 3000;

interface Report {
  notification: InboxNotification;
  /** Of files that were left out. */
  warnings: readonly string[];
  /** How long it waits here, on the clock of elapsed time. */
  until: number;
  /** Those that are still to get it; at first all. */
  remainingConnectors?: readonly string[] | undefined;
}

export type InboxConnectorBridge = ReturnType<typeof startInboxConnectorBridge>;

export function startInboxConnectorBridge(options: InboxBridgeOptions) {
  const { home, inboxStore, workspaces, address, client, publicUrl, warn = console.warn } = options;
  const health: ConnectorBridgeHealth = { enabled: false, status: 'disabled' };
  const warnUndelivered = (text: string) => warn(`[connector] Inbox notification delivery unavailable: ${text}`);

  /** Gives whether the report is settled: the service has taken it for all chats, or never will. */
  const send = async (report: Report): Promise<boolean> => {
    const { notification, warnings, until, remainingConnectors } = report;
    const isKeptByRuntime = performance.now() < until;
    try {
      report.remainingConnectors = await client.pushInbox(notification, { isKeptByRuntime, remainingConnectors });
      if (report.remainingConnectors !== undefined) return false;
    } catch (error) {
      // Without an answer it may have been taken. The service knows it by its id, so it is sent again.
      const isRefused = error instanceof ConnectorRefusedError && error.status !== CUT_OFF_STATUS;
      if (!isRefused && isKeptByRuntime && (await readConnectorServiceEnabled(home).catch(() => false))) return false;
      Object.assign(health, { status: 'degraded', lastError: errorMessage(error) });
      warnUndelivered(errorMessage(error));
      return true;
    }
    const lastError = warnings.join('; ') || undefined;
    Object.assign(health, { lastSuccessAt: new Date().toISOString(), status: lastError ? 'degraded' : 'healthy', lastError });
    return true;
  };

  /** Those that wait for the service or a way to a chat, oldest first. */
  const waiting = new Set<Report>();
  const onTick = async () => {
    for (const report of waiting) if (await send(report)) waiting.delete(report);
  };
  const pump = createPump({ name: 'waiting-reports', every: RETRY_MS, onTick });
  pump.start();

  const deliverEntry = async (entry: InboxEntry): Promise<void> => {
    if (!(await readConnectorServiceEnabled(home))) return;
    Object.assign(health, { enabled: true, lastAttemptAt: new Date().toISOString() });
    const warnings: string[] = [];
    const attachments = await projectInboxAttachments(entry, workspaces, (text) => {
      warnings.push(text);
      warnUndelivered(text);
    });
    const report = { notification: toNotification(entry, attachments, publicUrl), warnings, until: performance.now() + CHAT_WAIT_MS };
    if (!(await send(report))) waiting.add(report);
  };

  const stopListening = inboxStore.onAppended((entry) => {
    deliverEntry(entry).catch((error: unknown) => warnUndelivered(errorMessage(error)));
  });

  return {
    /** Looks at the service now. */
    async health(): Promise<ConnectorBridgeHealth> {
      health.enabled = await readConnectorServiceEnabled(home);
      if (!health.enabled)
        return Object.assign(health, { status: 'disabled', service: undefined, reason: undefined, lastError: undefined });
      const { checkedAt, latencyMs, body, reason, detail } = await probeOptionalCarrier({
        address,
        healthPath: CONNECTOR_HEALTH_PATH,
        timeoutMs: 2000,
        decode: (answer) => connectorServiceHealthSchema.parse(answer),
      });
      Object.assign(health, { checkedAt, latencyMs, service: body, reason, status: body?.status ?? 'degraded' });
      if (body === undefined) health.lastError = detail ?? reason ?? 'Connector Service health probe failed.';
      else health.lastError = body.status === 'healthy' ? undefined : degradedReason(body);
      return { ...health };
    },
    /** No further entry is sent. */
    stop(): void {
      void pump.stop();
      stopListening();
    },
  };
}

function degradedReason({ adapters }: ConnectorServiceHealth): string {
  const degraded = adapters.filter(({ status }) => status === 'degraded');
  const texts = degraded.map(({ id, lastError, detail }) => `${id}: ${lastError ?? detail ?? 'degraded'}`);
  return texts.join('; ') || 'One or more connectors are degraded.';
}

export function toNotification(entry: InboxEntry, attachments: ConnectorAttachment[], publicUrl?: string): InboxNotification {
  const { id, ts, workspaceId, workspaceLabel, body, origin } = entry;
  const { resumeId, agent } = origin ?? {};
  return {
    id,
    createdAt: new Date(ts).toISOString(),
    workspaceId,
    ...(workspaceLabel && { workspaceLabel }),
    title: `Inbox update from ${workspaceLabel || workspaceId}`,
    body,
    ...(attachments.length > 0 && { attachments: attachments.slice(0, MAX_CONNECTOR_ATTACHMENTS) }),
    ...(publicUrl && { href: `${publicUrl}/inbox` }),
    ...((resumeId || agent) && { provenance: { ...(resumeId && { resumeId }), ...(agent && { actorLabel: agent }) } }),
  };
}
