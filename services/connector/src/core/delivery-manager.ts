// Everything between the chat platforms and the runtime, put together.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import type { ConnectorModelPanel, ConnectorModelRequest } from '@corvask/connector-protocol/session-model.ts';
import { AdapterHost, type AdapterHostOptions } from './adapter-host.ts';
import { createInboxDelivery } from './inbox-delivery.ts';
import { createOwnerChatDelivery, type ReplyContent } from './owner-chat-delivery.ts';
import { watchForLostWords } from './lost-words.ts';
import { MissedMessages } from './missed-messages.ts';
import { textSetting } from './owner-link.ts';
import { createOwnerRequests } from './owner-requests.ts';
import { createRequestAnswers } from './request-answers.ts';
import type { ConnectorWorkQueue } from './work-queue.ts';

export interface DeliveryManagerOptions extends Omit<AdapterHostOptions, 'servicesFor'>, ReplyContent {
  home: string;
  queue: ConnectorWorkQueue;
  sessionModel?: ((connectorId: string, request?: ConnectorModelRequest) => Promise<ConnectorModelPanel>) | undefined;
  clock?: Clock | undefined;
}

export type DeliveryManager = ReturnType<typeof createDeliveryManager>;

/**
 * The parts refer to each other in a circle: `host` needs `inbox` and `lostWords`, which in turn
 * are built with `host`. This works because the closures read those constants only when called,
 * and the host calls `servicesFor` when it boots an adapter, not in its constructor. Nothing may
 * start an adapter before this function has returned.
 */
export function createDeliveryManager(options: DeliveryManagerOptions) {
  const { home, queue, sessionModel, recorder, clock = systemClock, readWorkspaceFile, renderMarket } = options;
  // Looks the owner up at each call, so one who is linked or replaced later counts at once.
  const ownerOf = (id: string) => textSetting({ settings: host.settingsOf(id) }, 'ownerUserId');
  const requests = createOwnerRequests({ queue, recorder, ownerOf });
  const host: AdapterHost = new AdapterHost({
    ...options,
    servicesFor: (connectorId) => ({
      ...(sessionModel && { sessionModel: (request?: ConnectorModelRequest) => sessionModel(connectorId, request) }),
      sendTest: (id) => inbox.sendTest(id),
      async forwardOwnerText(message) {
        await requests.acceptInbound({ ...message, connectorId });
        // Comes after the message is accepted. If a failure here were handed on, the adapter would
        // take a message that is already kept for one that was refused.
        await lostWords.noteWords(connectorId).catch(() => undefined); // it has arrived all the same
      },
      enqueueArtifactRequest: (request) => requests.enqueueArtifactRequest(connectorId, request),
      enqueueUtaRequest: (request) => requests.enqueueUtaRequest(connectorId, request),
    }),
  });
  const lostWords = watchForLostWords({ home, host, clock });
  const missed = new MissedMessages({ home, host, ownerOf, clock });
  const inbox = createInboxDelivery({ host, recorder, missed });
  const ownerChat = createOwnerChatDelivery({ host, recorder, missed, clock, readWorkspaceFile, renderMarket });
  return {
    host,
    queue,
    requests,
    inbox,
    ownerChat,
    lostWords,
    answers: createRequestAnswers({ host, recorder }),
    // The order matters: the host stops before the wait for the queue, so that what the platforms
    // handed over until then is still written. An adapter that fails to stop does not prevent that
    // wait, as `host.stop()` lets each one settle. `missed`, which `inbox` and `ownerChat` both
    // hold, goes last.
    async stop(): Promise<void> {
      await lostWords.stop();
      ownerChat.stop();
      await host.stop();
      await queue.idle(); // the platforms give nothing again that has arrived, such as "No, keep it"
      await missed.stop();
    },
  };
}
