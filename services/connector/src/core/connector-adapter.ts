// What the service and a chat platform's adapter are to each other.
import type { ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import type { ConnectorAdapterConfig } from '@corvask/connector-protocol/connector-config.ts';
import type { ConnectorDefinition, ConnectorSettingValue } from '@corvask/connector-protocol/connector-definition.ts';
import type { ConnectorAdapterHealth, ConnectorServiceHealth } from '@corvask/connector-protocol/connector-health.ts';
import type { ConnectorArtifactDelivery, ConnectorArtifactRequest } from '@corvask/connector-protocol/inbox-file-request.ts';
import type { InboxNotification } from '@corvask/connector-protocol/inbox-notification.ts';
import type { InboundOwnerMessage, OwnerChatMessage } from '@corvask/connector-protocol/owner-chat.ts';
import type { ConnectorModelPanel, ConnectorModelRequest } from '@corvask/connector-protocol/session-model.ts';
import type { ConnectorUtaFailure, ConnectorUtaPresentation, UtaRequestFields } from '@corvask/connector-protocol/uta-review.ts';
import type { Haste } from './sending-queue.ts';

export interface ConnectorAdapterRegistration {
  definition: ConnectorDefinition;
  create: () => ConnectorAdapter;
}

/** How a file looks in the chat. */
export type FilePresentation = 'file' | 'image' | 'sticker';

/**
 * One chat platform. It talks to the linked owner only, in a private chat; what it is asked to send there fails when no
 * owner is linked, when the platform refuses, or when there is no connection for as long as its haste lets it wait.
 */
export interface ConnectorAdapter {
  /** Equal to the id of its definition. */
  readonly id: string;
  /**
   * Settles once the adapter is connected, or has begun to try, and fails with its first attempt. It goes on by itself until
   * `context.signal` is aborted, unless a setting has to be changed before.
   */
  start(config: ConnectorAdapterConfig, context: ConnectorAdapterContext): Promise<void>;
  /** Called after a running start has ended; leaves the health "stopped". What waits to be sent goes over to an adapter that replaces it. */
  stop(isReplaced?: boolean): Promise<void>;
  /** Fails with the code `FILE_NOT_SENT` when the text has arrived and a file has not. */
  deliver(notification: InboxNotification, haste?: Haste): Promise<void>;
  deliverArtifact?(delivery: ConnectorArtifactDelivery): Promise<void>;
  /** Without it, answers carry no files. Like a text it is sent "now", unless it may wait. */
  sendOwnerFile?(attachment: ConnectorAttachment, presentation: FilePresentation, haste?: Haste): Promise<void>;
  sendOwnerText(text: string, haste?: Haste): Promise<void>;
  /** The platform's own way to show an agent's turn; `text` is the part before the first file, if any. */
  sendOwnerChat?(event: OwnerChatMessage): Promise<void>;
  /** Whether there is a way to the platform at the moment. Without it, there always is. */
  isConnected?(): boolean;
  /** A copy of the current record. */
  health(): ConnectorAdapterHealth;
  /** Without it, a review is told in one line. */
  presentUta?(presentation: ConnectorUtaPresentation): Promise<void>;
  /** Without it, the message is sent as a text. */
  failUta?(failure: ConnectorUtaFailure): Promise<void>;
  /** Ends the sign in the chat that the agent works on a conversation. */
  stopOwnerActivity?(conversationId: string): Promise<void>;
}

/** What the service gives an adapter for one start. */
export interface ConnectorAdapterContext {
  /** Aborted when the adapter is to stop, also while it starts. */
  signal: AbortSignal;
  /** New for each start: handlers are registered during it. */
  commands: ConnectorCommands;
  /** Asks for, or changes, the model of the Session behind the chat. Absent where that cannot be done. */
  sessionModel?: (request?: ConnectorModelRequest) => Promise<ConnectorModelPanel>;
  /** Stores plain settings that the adapter has learned; when that fails, nothing has changed. */
  updateSettings: (patch: Record<string, ConnectorSettingValue>) => Promise<void>;
  getServiceStatus: () => ConnectorServiceHealth['status'];
  /** Sends a test notification through that adapter and gives the id it carries. */
  sendTest: (connectorId: string) => Promise<string>;
  /** Keeps what the owner typed until the runtime takes it; fails when too much waits already. */
  forwardOwnerText: (message: Omit<InboundOwnerMessage, 'connectorId'>) => Promise<void>;
  /** Both keep a request until the runtime takes it, and give its id. */
  enqueueArtifactRequest: (request: Pick<ConnectorArtifactRequest, 'entryId' | 'docIndex'>) => Promise<string>;
  enqueueUtaRequest: (request: UtaRequestFields) => Promise<string>;
}

/** A command as it came from the platform. */
export interface CommandContext {
  connectorId: string;
  /** With or without its slash, in any case. */
  command: string;
  argument?: string | undefined;
  userId: string;
  chatId?: string | undefined;
  reply: (text: string) => Promise<void>;
}

export type CommandHandler = (context: CommandContext) => Promise<void>;

export interface ConnectorCommands {
  register(name: string, handler: CommandHandler): void;
  /** Whether there was a handler; what it throws is handed on, for the adapter to tell the user. */
  execute(context: CommandContext): Promise<boolean>;
}
