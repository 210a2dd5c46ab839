// A chat platform that is no more than this object, and the adapter for it. It takes the place of a catalogue connector.
import type { ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import { TELEGRAM_CONNECTOR_DEFINITION } from '@corvask/connector-protocol/connector-catalogue.ts';
import type { ConnectorAdapterConfig } from '@corvask/connector-protocol/connector-config.ts';
import { AdapterHealthTracker } from '../src/core/adapter-health.ts';
import { decodeConnectorAttachment, decodeInboxAttachments } from '../src/core/attachment-content.ts';
import type {
  ConnectorAdapter,
  ConnectorAdapterContext,
  ConnectorAdapterRegistration,
  FilePresentation,
} from '../src/core/connector-adapter.ts';
import { formatPlainInboxNotification } from '../src/core/inbox-message.ts';
import { createOwnerLink, type OwnerLink } from '../src/core/owner-link.ts';

export class MemoryChat {
  /** What has arrived in the owner's chat, a file as its presentation and name. */
  readonly received: string[] = [];
  /** Thrown at everything that is sent, and at starts, while it is set. */
  refusal: Error | undefined;
  /** Starts wait for it. */
  ready: Promise<void> = Promise.resolve();
  /** The adapter that is connected. */
  #bot: MemoryAdapter | undefined;

  readonly registration: ConnectorAdapterRegistration;

  constructor(definition = TELEGRAM_CONNECTOR_DEFINITION) {
    this.registration = { definition, create: () => new MemoryAdapter(this, definition) };
  }

  /** A user writes to the bot in a private chat; gives the bot's answers. */
  async say(userId: string, text: string): Promise<string[]> {
    const answers: string[] = [];
    await this.#bot?.hear(userId, text, async (answer) => void answers.push(answer));
    return answers;
  }

  async connect(bot: MemoryAdapter): Promise<void> {
    await this.ready;
    if (this.refusal) throw this.refusal;
    this.#bot = bot;
  }

  disconnect(bot: MemoryAdapter): void {
    if (this.#bot === bot) this.#bot = undefined;
  }

  receive(bot: MemoryAdapter, message: string): void {
    if (this.refusal) throw this.refusal;
    if (this.#bot !== bot) throw new Error('Memory chat is not connected');
    this.received.push(message);
  }
}

class MemoryAdapter implements ConnectorAdapter {
  readonly id: string;
  readonly #chat: MemoryChat;
  readonly #definition: ConnectorAdapterRegistration['definition'];
  readonly #health: AdapterHealthTracker;
  #context: ConnectorAdapterContext | undefined;
  #owner: OwnerLink | undefined;

  constructor(chat: MemoryChat, definition: ConnectorAdapterRegistration['definition']) {
    this.id = definition.id;
    this.#chat = chat;
    this.#definition = definition;
    this.#health = new AdapterHealthTracker(definition.id);
  }

  async start(config: ConnectorAdapterConfig, context: ConnectorAdapterContext): Promise<void> {
    this.#context = context;
    this.#owner = createOwnerLink({ definition: this.#definition, config, context, health: this.#health });
    try {
      await this.#chat.connect(this);
      context.signal.throwIfAborted();
      this.#owner.connected();
    } catch (error) {
      this.#chat.disconnect(this);
      this.#health.degraded(error);
      throw error;
    }
  }

  async stop(): Promise<void> {
    this.#chat.disconnect(this);
    this.#owner = undefined;
    this.#health.stopped();
  }

  async hear(userId: string, text: string, reply: (text: string) => Promise<void>): Promise<void> {
    const context = this.#context;
    const [, command, argument] = /^\/(\w+)\s*(.*)/.exec(text) ?? [];
    if (command === undefined) {
      if (this.#owner?.isOwner(userId)) await context?.forwardOwnerText({ userId, chatId: `chat-${userId}`, text });
      return;
    }
    try {
      const known = await context?.commands.execute({ connectorId: this.id, command, argument, userId, chatId: `chat-${userId}`, reply });
      if (known === false) await reply('Unknown connector command.');
    } catch (error) {
      this.#health.degraded(error);
      await reply('Connector command failed. Check Brivora logs.');
    }
  }

  deliver: ConnectorAdapter['deliver'] = async (notification) => {
    const files = decodeInboxAttachments(notification);
    await this.#send(formatPlainInboxNotification(notification), ...files.map(({ filename }) => `file ${filename}`));
  };

  deliverArtifact = ({ attachment }: { attachment: ConnectorAttachment }) => this.sendOwnerFile(attachment, 'file');

  async sendOwnerFile(attachment: ConnectorAttachment, presentation: FilePresentation): Promise<void> {
    await this.#send(`${presentation} ${decodeConnectorAttachment(attachment).filename}`);
  }

  sendOwnerText = (text: string) => this.#send(text);

  health = () => this.#health.get();

  async #send(...messages: string[]): Promise<void> {
    const owner = this.#owner?.userId;
    if (owner === undefined) throw new Error('Memory owner is not linked');
    await this.#health.recordSending(async () => {
      for (const message of messages) this.#chat.receive(this, message);
    });
  }
}
