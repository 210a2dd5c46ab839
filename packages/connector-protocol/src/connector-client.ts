// The runtime's way to the connector service.
import { randomUUID } from 'node:crypto';
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord, membersOf } from '@corvask/base/is-record.ts';
import { callServer } from '@corvask/base/loopback-client.ts';
import { wasNeverSent } from '@corvask/base/never-sent.ts';
import type { ServerAddress } from '@corvask/base/server-address.ts';
import * as z from 'zod';
import { DEFAULT_CONNECTOR_PORT, KEPT_BY_RUNTIME_HEADER, REMAINING_HEADER } from './connector-service.ts';
import {
  connectorArtifactRequestListSchema,
  type ConnectorArtifactDelivery,
  type ConnectorArtifactFailure,
  type ConnectorArtifactRequest,
} from './inbox-file-request.ts';
import type { InboxNotification } from './inbox-notification.ts';
import { inboundOwnerMessageSchema, type OwnerChatMessage } from './owner-chat.ts';
import { someText } from './record-fields.ts';
import {
  connectorUtaRequestListSchema,
  type ConnectorUtaFailure,
  type ConnectorUtaPresentation,
  type ConnectorUtaRequest,
} from './uta-review.ts';

/** Where the connector service of this runtime listens. */
export const resolveConnectorUrl = (env: Record<string, string | undefined>): string =>
  env['BRIVORA_CONNECTOR_URL']?.trim() || `http://127.0.0.1:${env['BRIVORA_CONNECTOR_PORT']?.trim() || DEFAULT_CONNECTOR_PORT}`;

/** The service answered, and would not do it: asking again is no help. */
export class ConnectorRefusedError extends Error {
  override name = 'ConnectorRefusedError';
  readonly status: number;
  constructor(status: number, body: unknown) {
    const reason = membersOf(body)['error'];
    super(typeof reason === 'string' && reason !== '' ? reason : `The connector service answered ${status}`);
    this.status = status;
  }
}

/** Work that is held for its taker until he settles each item, or for as long as the service lends it. */
export interface ConnectorClaim<T> {
  claimId: string;
  items: T[];
}

const claimFields = { claimId: someText };
const queuedMessageSchema = inboundOwnerMessageSchema.extend({ queueId: someText });
/** A message of the owner; its `queueId` is what settles it. */
export type QueuedOwnerMessage = z.infer<typeof queuedMessageSchema>;
const messageClaimSchema = z.object({ ...claimFields, messages: z.array(queuedMessageSchema) });
const fileClaimSchema = connectorArtifactRequestListSchema.extend(claimFields);
const utaClaimSchema = connectorUtaRequestListSchema.extend(claimFields);

const serviceLimitMs = 5000;
/** For what waits until the chat platform has taken it. */
const platformLimitMs = 15_000;

export type ConnectorClient = ReturnType<typeof createConnectorClient>;

interface PostOptions {
  limitMs?: number;
  signal?: AbortSignal | undefined;
  headers?: Record<string, string>;
}

/**
 * Each call settles once the service has accepted, and within its own time limit. A refusal throws `ConnectorRefusedError`, anything
 * else leaves open what the service has done.
 */
export function createConnectorClient(address: ServerAddress) {
  /** By which the service knows what it has lent to a runtime that has ended. */
  const taker = randomUUID();

  const post = async (
    path: string,
    json: unknown,
    { limitMs = serviceLimitMs, signal, headers = {} }: PostOptions = {},
  ): Promise<Record<string, unknown>> => {
    const limit = AbortSignal.timeout(limitMs);
    const ending = signal === undefined ? limit : AbortSignal.any([signal, limit]);
    const { status, body } = await callServer(address, path, {
      method: 'POST',
      json,
      headers,
      signal: ending,
    }).catch((cause: unknown) => {
      const stopped = limit.aborted ? `did not answer within ${limitMs / 1000} s` : `stopped answering: ${errorMessage(cause)}`;
      throw new Error(`The connector service ${wasNeverSent(cause) ? 'is not running' : stopped}`, { cause });
    });
    if (status < 200 || status > 299) throw new ConnectorRefusedError(status, body);
    if (!isRecord(body)) throw new Error('The connector service gave an answer that is not its own');
    return body;
  };
  const send = async (path: string, record: object, limitMs = serviceLimitMs): Promise<void> => {
    await post(path, record, { limitMs });
  };
  const settleClaim = (queue: string, how: 'ack' | 'release') => (claimId: string, itemIds: readonly string[]) =>
    send(`${queue}/${encodeURIComponent(claimId)}/${how}`, { itemIds });

  return {
    /**
     * With `isKeptByRuntime`, gives the ids of connectors that can't reach their chats now, if any: those surely were not sent it. Given as
     * `remainingConnectors` the next time, only they get it; without that, all do.
     */
    async pushInbox(
      notification: InboxNotification,
      {
        isKeptByRuntime = false,
        remainingConnectors,
      }: { isKeptByRuntime?: boolean; remainingConnectors?: readonly string[] | undefined } = {},
    ): Promise<string[] | undefined> {
      const headers = {
        ...(isKeptByRuntime && { [KEPT_BY_RUNTIME_HEADER]: '1' }),
        ...(remainingConnectors && { [REMAINING_HEADER]: remainingConnectors.join() }),
      };
      const { cutOff } = await post('/v1/notifications/inbox', notification, { headers });
      return Array.isArray(cutOff) ? cutOff.filter((id) => typeof id === 'string') : undefined;
    },
    /** With `isKeptByRuntime` it is refused with `CUT_OFF_STATUS`, and surely not sent, while there is no way to the chat. */
    async sendOwnerMessage(message: OwnerChatMessage, { isKeptByRuntime = false } = {}): Promise<void> {
      await post('/v1/notifications/owner-chat', message, { headers: isKeptByRuntime ? { [KEPT_BY_RUNTIME_HEADER]: '1' } : {} });
    },

    /** The signal ends it sooner. */
    async claimInbound(signal?: AbortSignal): Promise<ConnectorClaim<QueuedOwnerMessage>> {
      const { claimId, messages } = messageClaimSchema.parse(await post(`/v1/inbound/claim?taker=${taker}`, undefined, { signal }));
      return { claimId, items: messages };
    },
    ackInbound: settleClaim('/v1/inbound', 'ack'),

    async claimActions(): Promise<ConnectorClaim<ConnectorArtifactRequest>> {
      const { claimId, requests } = fileClaimSchema.parse(await post('/v1/actions/claim', undefined));
      return { claimId, items: requests };
    },
    ackActions: settleClaim('/v1/actions', 'ack'),
    releaseActions: settleClaim('/v1/actions', 'release'),
    deliverArtifact: (delivery: ConnectorArtifactDelivery) => send('/v1/artifacts/deliver', delivery, platformLimitMs),
    failArtifact: (failure: ConnectorArtifactFailure) => send('/v1/artifacts/fail', failure),

    async claimUtaActions(): Promise<ConnectorClaim<ConnectorUtaRequest>> {
      const { claimId, requests } = utaClaimSchema.parse(await post('/v1/actions/uta/claim', undefined));
      return { claimId, items: requests };
    },
    ackUtaActions: settleClaim('/v1/actions/uta', 'ack'),
    releaseUtaActions: settleClaim('/v1/actions/uta', 'release'),
    presentUta: (presentation: ConnectorUtaPresentation) => send('/v1/uta/present', presentation, platformLimitMs),
    failUta: (failure: ConnectorUtaFailure) => send('/v1/uta/fail', failure),
  };
}
