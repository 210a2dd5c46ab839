// New Inbox entries on their way to the chats, to all of them at once. An entry whose bot is offline stays in the Inbox alone.
import { randomUUID } from 'node:crypto';
import { errorCode } from '@corvask/base/error-code.ts';
import { forgetOldest } from '@corvask/base/forget-oldest.ts';
import { isInboxPushEnabled } from '@corvask/connector-protocol/connector-config.ts';
import { CUT_OFF_STATUS } from '@corvask/connector-protocol/connector-service.ts';
import type { ConnectorDeliveryReceipt } from '@corvask/connector-protocol/delivery-receipt.ts';
import type { InboxNotification } from '@corvask/connector-protocol/inbox-notification.ts';
import { FILE_NOT_SENT } from './adapter-error.ts';
import { HttpError } from '#src/core/http-error.ts';
import type { AdapterHost } from './adapter-host.ts';
import { runRecorded } from './delivery-journal.ts';
import { journalNotificationPayload, type ConnectorIORecorder } from './io-journal.ts';
import type { MissedMessages } from './missed-messages.ts';
import type { Haste } from './sending-queue.ts';

/** Of all that are on their way. One may hold five files of 1 MiB, in base64. */
const maxCharacters = 8 * 7_000_000;
const maxRemembered = 1000;

interface InboxDeliveryOptions {
  host: AdapterHost;
  recorder: ConnectorIORecorder;
  missed: MissedMessages;
}

export function createInboxDelivery({ host, recorder, missed }: InboxDeliveryOptions) {
  let characters = 0;
  /** Connectors with the ids of what they were given, oldest first: a runtime that got no answer sends a report again. */
  const accepted = new Set<string>();

  const deliverToAdapter = (connectorId: string, notification: InboxNotification, correlationId: string, haste: Haste): Promise<void> =>
    runRecorded(
      recorder,
      {
        correlationId,
        connectorId,
        stage: 'delivery',
        attempt: journalNotificationPayload(notification),
        outcome: { notificationId: notification.id },
      },
      () => host.callAdapter(connectorId, (adapter) => adapter.deliver(notification, haste)),
    );

  const deliver = async (notification: InboxNotification, correlationId: string, to: readonly string[]): Promise<void> => {
    const payload = journalNotificationPayload(notification);
    await recorder.record({ correlationId, direction: 'inbound', stage: 'notification.received', payload });
    await Promise.allSettled(
      to.map((connectorId) => {
        if (isWantedBy(connectorId)) {
          const sending = deliverToAdapter(connectorId, notification, correlationId, 'report').catch((error: unknown) => {
            if (errorCode(error) !== FILE_NOT_SENT) throw error;
          });
          return missed.follow(connectorId, notification.id, sending);
        }
        const skipped = { notificationId: notification.id, reason: 'inbox-push-disabled' };
        return recorder.record({ correlationId, connectorId, direction: 'outbound', stage: 'delivery.skipped', payload: skipped });
      }),
    );
  };

  const isWantedBy = (connectorId: string): boolean => isInboxPushEnabled(host.settingsOf(connectorId));

  return {
    /** Those of the connectors that want a notification and can't reach their chats now. It waits at the runtime. */
    cutOffFrom({ id }: InboxNotification, connectorIds: readonly string[]): string[] {
      const cutOff = connectorIds.filter((connectorId) => isWantedBy(connectorId) && host.isDisconnected(connectorId));
      for (const connectorId of cutOff) missed.keptByRuntime(connectorId, id);
      return cutOff;
    },

    /** Accepts a notification for these connectors; whether it arrives is only in the journal. Fails when there is no room for it. */
    enqueue(notification: InboxNotification, to: ReadonlySet<string> = new Set(host.ids())): ConnectorDeliveryReceipt {
      const { id, body, attachments = [] } = notification;
      const recipients = [...to].filter((connectorId) => !accepted.has(`${connectorId} ${id}`));
      const size = attachments.reduce((sum, { contentBase64 }) => sum + contentBase64.length, body.length);
      if (characters + size > maxCharacters) {
        throw new HttpError(CUT_OFF_STATUS, 'Too many Inbox notifications are on their way. Try again.');
      }
      for (const connectorId of recipients) accepted.add(`${connectorId} ${id}`);
      forgetOldest(accepted, maxRemembered);
      characters += size;
      const deliveryId = `delivery-${randomUUID()}`;
      void deliver(notification, deliveryId, recipients).finally(() => (characters -= size));
      return { accepted: true, deliveryId };
    },

    /** Shows the owner that his bot works, also where he wants no Inbox entries. Gives the id that the message carries. */
    async sendTest(connectorId: string): Promise<string> {
      host.adapter(connectorId);
      const probeId = `connector-probe-${randomUUID().slice(0, 8)}`;
      const notification = {
        id: probeId,
        createdAt: new Date().toISOString(),
        workspaceId: 'brivora',
        workspaceLabel: 'Brivora',
        title: 'Connector test',
        body: `Your Brivora Connector Service is working. Probe: ${probeId}`,
      };
      await deliverToAdapter(connectorId, notification, probeId, 'now');
      return probeId;
    },
  };
}
