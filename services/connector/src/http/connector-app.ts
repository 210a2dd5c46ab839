// The whole HTTP API of the service, which only the runtime and the supervisor of its own home use.
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord, ownValue } from '@corvask/base/is-record.ts';
import { redact } from '@corvask/base/redact.ts';
import type { ConnectorConfig } from '@corvask/connector-protocol/connector-config.ts';
import type { ConnectorDefinition } from '@corvask/connector-protocol/connector-definition.ts';
import {
  CONNECTOR_HEALTH_PATH,
  CUT_OFF_STATUS,
  KEPT_BY_RUNTIME_HEADER,
  REMAINING_HEADER,
} from '@corvask/connector-protocol/connector-service.ts';
import { MAX_CONNECTOR_ACTION_REQUESTS } from '@corvask/connector-protocol/chat-request.ts';
import { connectorArtifactDeliverySchema, connectorArtifactFailureSchema } from '@corvask/connector-protocol/inbox-file-request.ts';
import { inboxNotificationSchema } from '@corvask/connector-protocol/inbox-notification.ts';
import { ownerChatMessageSchema, type InboundOwnerMessage } from '@corvask/connector-protocol/owner-chat.ts';
import { connectorUtaFailureSchema, connectorUtaPresentationSchema } from '@corvask/connector-protocol/uta-review.ts';
import { Hono, type Context } from 'hono';
import type * as z from 'zod';
import { HttpError, readJson } from '#src/core/http-error.ts';
import { ownHomeOnly } from '#src/core/owner-access.ts';
import type { DeliveryManager } from '../core/delivery-manager.ts';

const MAX_INBOUND_OWNER_MESSAGES = 100;
/** Five files of 1 MiB each, in base64. */
const maxBodyBytes = 8 << 20;

/**
 * The two functions are called for each request that needs them, so changed definitions or
 * settings show without building the app anew.
 */
export interface ConnectorAppOptions {
  project: string;
  manager: DeliveryManager;
  definitions: () => ConnectorDefinition[];
  /** The connectors as they are stored now. */
  readConfiguration: () => Promise<ConnectorConfig>;
}

/** Whatever fails is answered 400 with the reason, which the runtime shows. */
export function createConnectorApp({ project, manager, definitions, readConfiguration }: ConnectorAppOptions): Hono {
  const { host, queue, requests, inbox, ownerChat, answers } = manager;

  /** The routes by which the runtime takes work of one kind and settles it. */
  const workRoutes = (claim: (taker?: string) => Promise<object>) =>
    new Hono()
      .post('/claim', async (c) => c.json(await claim(c.req.query('taker'))))
      .post('/:claimId/ack', async (c) => {
        // A claim id still works after its lease has run out, until the item is claimed anew.
        // After that, a late ack finds nothing under its id and leaves the item to the new taker,
        // though the answer is 200 either way.
        await queue.ack(c.req.param('claimId'), await readItemIds(c));
        return c.json({ ok: true });
      })
      .post('/:claimId/release', async (c) => {
        await queue.release(c.req.param('claimId'), await readItemIds(c));
        return c.json({ ok: true });
      });
  // The `taker` query is not handed on for these kinds, so requests lent to a taker that has ended
  // come back when the lease ends and not sooner.
  const claimRequests = (kind: 'artifact' | 'uta') => async () => {
    const { claimId, items } = await requests.claim(kind, MAX_CONNECTOR_ACTION_REQUESTS);
    return { claimId, requests: items.map(({ payload }) => payload) };
  };
  const claimMessages = async (taker?: string) => {
    // `?taker=` without a name counts as no name. Passed on as it is, an empty name would differ
    // from a real one and take over items still lent to a named taker.
    const { claimId, items } = await requests.claim('inbound', MAX_INBOUND_OWNER_MESSAGES, taker || undefined);
    // `queueId` comes last in the spread, so a field of that name in the payload cannot replace
    // the id by which the runtime settles the message.
    return { claimId, messages: items.map(({ id, payload }) => ({ ...(payload as InboundOwnerMessage), queueId: id })) };
  };

  return new Hono()
    .onError((error, c) => {
      // Redacted once here, ahead of both the log line and the answer, since a reason can hold a
      // bot token.
      const message = redact(error instanceof SyntaxError ? 'Invalid JSON' : errorMessage(error));
      console.error(`[connector] request failed: ${message}`);
      // An `HttpError` brings its own status; failed schema checks and errors from a chat become
      // 400. The cast below satisfies Hono's types and does not change the status sent.
      const [status, details] = error instanceof HttpError ? [error.status, error.details] : [400, {}];
      return c.json({ error: message, ...details }, status as 400);
    })
    .use(ownHomeOnly(project))
    .get(CONNECTOR_HEALTH_PATH, (c) => c.json({ ...host.health(), project }))
    .get('/v1/definitions', (c) => c.json({ connectors: definitions() }))
    .post('/v1/notifications/inbox', async (c) => {
      const notification = await readBody(c, inboxNotificationSchema);
      const remaining = c.req.header(REMAINING_HEADER)?.split(',') ?? host.ids();
      // Without the kept header nothing counts as cut off, so the report is queued here for all of
      // `remaining`.
      const cutOff = c.req.header(KEPT_BY_RUNTIME_HEADER) ? inbox.cutOffFrom(notification, remaining) : [];
      // With `telegram,slack` remaining and Telegram cut off, the report is queued here for Slack,
      // and the answer names Telegram in `cutOff`.
      const reachable = new Set(remaining).difference(new Set(cutOff));
      // When all remaining chats are cut off, the report is not queued at all, so its id is still
      // new when it is sent again. With no connectors `cutOff` is empty, so this is false and the
      // report still gets its journal entry.
      const isLeft = cutOff.length > 0 && reachable.size === 0;
      const receipt = isLeft ? { accepted: true, deliveryId: notification.id } : inbox.enqueue(notification, reachable);
      return c.json({ ...receipt, ...(cutOff.length > 0 && { cutOff }) }, 202);
    })
    .post('/v1/notifications/owner-chat', async (c) => {
      const message = await readBody(c, ownerChatMessageSchema);
      // What waits here ends with this process, so a runtime that can wait itself keeps the message for now.
      if (c.req.header(KEPT_BY_RUNTIME_HEADER) && host.isDisconnected(message.adapterId)) {
        throw new HttpError(CUT_OFF_STATUS, `There is no way to ${message.adapterId} at the moment`);
      }
      return c.json(ownerChat.enqueueOwnerChat(message), 202);
    })
    .route('/v1/inbound', workRoutes(claimMessages))
    .route('/v1/actions/uta', workRoutes(claimRequests('uta')))
    .route('/v1/actions', workRoutes(claimRequests('artifact')))
    .post(
      '/v1/artifacts/deliver',
      answerRoute(connectorArtifactDeliverySchema, (record) => answers.deliverArtifact(record)),
    )
    .post('/v1/artifacts/fail', answerRoute(connectorArtifactFailureSchema, answers.failArtifact))
    .post(
      '/v1/uta/present',
      answerRoute(connectorUtaPresentationSchema, (record) => answers.presentUta(record)),
    )
    .post('/v1/uta/fail', answerRoute(connectorUtaFailureSchema, answers.failUta))
    .post('/v1/connectors/:id/test', async (c) => c.json({ ok: true, probeId: await inbox.sendTest(c.req.param('id')) }))
    .post('/v1/connectors/:id/reconnect', async (c) => c.json({ ok: true, adapter: await host.reconnect(c.req.param('id')) }))
    .post('/v1/connectors/:id/reconcile', async (c) => {
      const id = c.req.param('id');
      const { adapters } = await readConfiguration();
      const stored = ownValue(adapters, id);
      // An id without a stored entry goes to the host as a disabled connector with no settings, so
      // a connector that was taken out of the configuration can be reconciled too.
      return c.json({ ok: true, adapter: await host.reconcile(id, stored ?? { enabled: false, settings: {} }) });
    });
}

/** A route for an answer to the owner, which is answered once the chat has it. */
const answerRoute =
  <S extends z.ZodType<{ requestId: string }>>(schema: S, send: (record: z.output<S>) => Promise<void>) =>
  async (c: Context) => {
    const record = await readBody(c, schema);
    // Must be awaited: a refusal by the chat then reaches the error handler and is answered 400
    // instead of being reported as accepted.
    await send(record);
    return c.json({ accepted: true, deliveryId: record.requestId });
  };

const readBody = async <S extends z.ZodType>(c: Context, schema: S): Promise<z.output<S>> => schema.parse(await readJson(c, maxBodyBytes));

/** Values that are no ids are skipped; a body without a list counts as an empty one. */
async function readItemIds(c: Context): Promise<string[]> {
  // A body that cannot be read becomes an empty list and no error, so nothing is settled and the
  // items come back when their lease ends.
  const body = await readJson(c).catch(() => undefined);
  const ids = isRecord(body) && Array.isArray(body['itemIds']) ? (body['itemIds'] as unknown[]) : [];
  return ids.filter((id): id is string => typeof id === 'string' && id !== '');
}
