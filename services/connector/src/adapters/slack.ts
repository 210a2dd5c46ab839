// The owner's bot on Slack: reports and files in his private chat with the app, and a few commands there.
import { errorCode } from '@corvask/base/error-code.ts';
import type { ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import { SLACK_CONNECTOR_DEFINITION } from '@corvask/connector-protocol/connector-catalogue.ts';
import type { InboxNotification } from '@corvask/connector-protocol/inbox-notification.ts';
import type { Logger, LogLevel, WebClient, WebClientOptions } from '@slack/web-api';
import { decodeConnectorAttachment, decodeInboxAttachments, type DecodedAttachment } from '../core/attachment-content.ts';
import type { ConnectorAdapterRegistration } from '../core/connector-adapter.ts';
import { formatInboxNotification } from '../core/inbox-message.ts';
import { textSetting } from '../core/owner-link.ts';
import { ConnectedAdapter, type ConnectedAdapterOptions, type Connection, type ConnectionRequest } from './connected-adapter.ts';

const definition = SLACK_CONNECTOR_DEFINITION;
const callLimitMs = 10_000;

export const slackConnectorRegistration = (options: ConnectedAdapterOptions): ConnectorAdapterRegistration => ({
  definition,
  create: () => new SlackConnectorAdapter(options),
});

interface SlackLink extends Connection {
  web: WebClient;
}

/** A command as Socket Mode hands it over. */
interface SlackCommand {
  ack: () => Promise<void>;
  body?: { command?: string; text?: string; user_id?: string; channel_id?: string };
}

export class SlackConnectorAdapter extends ConnectedAdapter<SlackLink> {
  constructor(options: ConnectedAdapterOptions) {
    super(definition, options);
  }

  deliver = (notification: InboxNotification): Promise<void> =>
    this.#write(async (web, channel) => {
      await post(web, channel, formatInboxNotification(notification));
      for (const file of decodeInboxAttachments(notification)) await upload(web, channel, file);
    });

  sendOwnerText = (text: string): Promise<void> => this.#write((web, channel) => post(web, channel, text));

  sendOwnerFile = async (attachment: ConnectorAttachment): Promise<void> => {
    const file = decodeConnectorAttachment(attachment);
    await this.#write((web, channel) => upload(web, channel, file));
  };

  /** Writes into the owner's private chat. */
  #write = (write: (web: WebClient, channel: string) => Promise<void>): Promise<void> =>
    this.send(async ({ web }, ownerId) => {
      const { channel } = await web.conversations.open({ users: ownerId });
      if (!channel?.id) throw new Error('Slack could not open the owner DM');
      await write(web, channel.id);
    });

  protected override async connect({ config, signal }: ConnectionRequest): Promise<SlackLink> {
    const { url, proxy } = this.options;
    const [{ WebClient: Web, LogLevel: level }, { SocketModeClient }] = await Promise.all([
      import('@slack/web-api'),
      import('@slack/socket-mode'),
    ]);
    const logger = silentLogger(level.ERROR);
    // Nothing is sent again: what failed may have arrived, or would arrive too late.
    const clientOptions: WebClientOptions = {
      ...(url !== undefined && { slackApiUrl: url }),
      retryConfig: { retries: 0 },
      rejectRateLimitedCalls: true,
      timeout: callLimitMs,
    };
    const web = new Web(textSetting(config, 'botToken'), { ...clientOptions, logger });
    await web.auth.test(); // the other token lets the bot hear, this one speak
    signal.throwIfAborted();
    const socket = new SocketModeClient({
      appToken: textSetting(config, 'appToken') ?? '',
      autoReconnectEnabled: false, // its own way to reconnect ends the process when the token is refused then
      clientOptions,
      logger,
      ...(proxy?.dispatcher && { dispatcher: proxy.dispatcher }),
    });
    const over = Promise.withResolvers<unknown>();
    let fault: unknown = new Error('Slack closed the connection');
    socket.on('error', (error: unknown) => (fault = error));
    socket.on('disconnected', () => over.resolve(fault));
    socket.on('slash_commands', (command: SlackCommand) => void this.#obey(command, web));
    const close = () => socket.disconnect();
    signal.addEventListener('abort', () => void close());
    await socket.start().catch((error: unknown) => {
      throw error ?? fault; // it gives none when Slack closes the connection at once
    });
    return { web, over: over.promise, close };
  }

  async #obey({ ack, body = {} }: SlackCommand, web: WebClient): Promise<void> {
    const { command = '', text: argument, user_id: userId = '', channel_id: chatId } = body;
    const reply = async (text: string) => {
      if (chatId) await post(web, chatId, text);
    };
    const act = async () => {
      await ack().catch(() => {
        throw new Error('Slack slash command ack failed');
      });
      if (!chatId) return;
      if (isSlackDirectMessage(chatId)) await this.run({ command, argument, userId, chatId, reply });
      else await reply('Run this command in a direct message with the Brivora app.').catch(() => undefined);
    };
    await this.telling(act, async () => undefined, 'A command could not be answered.');
  }

  protected override lateText = (ms: number) => `Slack Socket Mode did not become ready within ${ms}ms`;
  protected override isUnanswered = (error: unknown) => errorCode(error) === 'slack_webapi_request_error';
}

const isSlackDirectMessage = (channel: string): boolean => channel.startsWith('D');

async function post(web: WebClient, channel: string, text: string): Promise<void> {
  await web.apiCall('chat.postMessage', { channel, text });
}

async function upload(web: WebClient, channel_id: string, { filename, content }: DecodedAttachment): Promise<void> {
  await web.filesUploadV2({ channel_id, file: content, filename });
}

/** What its clients have to tell comes as errors and events too. */
const silentLogger = (level: LogLevel): Logger => ({
  debug: () => {},
  info: () => {},
  warn: () => {},
  error: () => {},
  setLevel: () => {},
  getLevel: () => level,
  setName: () => {},
});
