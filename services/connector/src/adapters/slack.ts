// The owner's bot on Slack: reports and files in his private chat with the app, and a few commands there.
import { errorCode } from '@corvask/base/error-code.ts';
import { truncate } from '@corvask/base/truncate.ts';
import { SLACK_CONNECTOR_DEFINITION } from '@corvask/connector-protocol/connector-catalogue.ts';
import type { Logger, LogLevel, WebClient, WebClientOptions } from '@slack/web-api';
import { PlatformRefusal, refuseCaptivePortal } from '../core/adapter-error.ts';
import type { DecodedAttachment } from '../core/attachment-content.ts';
import { escapeSigns } from '../core/inbox-message.ts';
import { textSetting } from '../core/owner-link.ts';
import { MESSAGE_LIMIT_MS } from '../core/sending-queue.ts';
import {
  ConnectedAdapter,
  connectedRegistration,
  type ConnectedAdapterOptions,
  type Connection,
  type ConnectionRequest,
  type Destination,
  type OwnerAccount,
} from './connected-adapter.ts';

const definition = SLACK_CONNECTOR_DEFINITION;
/** Slack's limit for Markdown. */
const textMax = 12_000;

export const slackConnectorRegistration = (options: ConnectedAdapterOptions) =>
  connectedRegistration(definition, SlackConnectorAdapter, options, {
    retryDelayOf: (error) =>
      errorCode(error) === 'slack_webapi_rate_limited_error' ? (error as { retryAfter: number }).retryAfter * 1000 : undefined,
    isUnanswered: (error) => errorCode(error) === 'slack_webapi_request_error',
  });

interface SlackLink extends Connection {
  web: WebClient;
}

type SlackDestination = Destination<SlackLink, string>;

/** A command as Socket Mode hands it over. */
interface SlackCommand {
  ack: () => Promise<void>;
  body?: { command?: string; text?: string; user_id?: string; channel_id?: string };
}

class SlackConnectorAdapter extends ConnectedAdapter<SlackLink> {
  protected override openChat = ({ id }: OwnerAccount, { web }: SlackLink): Promise<string> => openChat(web, id);
  protected override writeText = ({ chat, link: { web } }: SlackDestination, markdown: string): Promise<void> =>
    replyInChannel(web, chat, markdown);

  protected override async writeFile({ chat, link: { web } }: SlackDestination, { filename, content }: DecodedAttachment): Promise<void> {
    await web.filesUploadV2({ channel_id: chat, file: content, filename });
  }

  protected override reconnectIfUnanswered<T>(call: () => Promise<T>): Promise<T> {
    return super.reconnectIfUnanswered(() => call().catch(throwWithScope));
  }

  protected override async connect({ config, signal }: ConnectionRequest): Promise<SlackLink> {
    const { url, proxy } = this.options;
    const [{ WebClient: Web, LogLevel: level }, { SocketModeClient }] = await Promise.all([
      import('@slack/web-api'),
      import('@slack/socket-mode'),
    ]);
    const logger = silentLogger(level.ERROR);
    // The client repeats nothing: what failed may have arrived, and what came too fast has its place in the line.
    const clientOptions: WebClientOptions = {
      ...(url !== undefined && { slackApiUrl: url }),
      retryConfig: { retries: 0 },
      rejectRateLimitedCalls: true,
      timeout: MESSAGE_LIMIT_MS,
      fetch: async (...call) => {
        const response = await fetch(...call);
        refuseCaptivePortal(response.ok, response.headers.get('content-type'));
        return response;
      },
    };
    const web = new Web(textSetting(config, 'botToken'), { ...clientOptions, logger });
    await web.auth.test(); // the other token is for receiving events, this one for sending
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
    socket.on('slash_commands', (command: SlackCommand) => void this.#handleCommand(command, web));
    const close = () => socket.disconnect();
    signal.addEventListener('abort', () => void close());
    await socket.start().catch((error: unknown) => {
      throwWithScope(error ?? fault); // it gives none when Slack closes the connection at once
    });
    return { web, over: over.promise, close };
  }

  async #handleCommand({ ack, body = {} }: SlackCommand, web: WebClient): Promise<void> {
    const { command = '', text: argument, user_id: userId = '', channel_id: chatId } = body;
    const act = async () => {
      await ack().catch(() => {
        throw new Error('Slack slash command ack failed');
      });
      // The app can write nowhere but in its own chat with the sender of the command.
      const own = await this.reconnectIfUnanswered(() => openChat(web, userId));
      const reply = (text: string) => replyInChannel(web, own, text);
      if (chatId === own) await this.runCommand({ command, argument, userId, chatId, reply });
      else await reply('Run this command in a direct message with the Brivora app.').catch(() => undefined);
    };
    await this.withFailureReply(act, async () => undefined, 'A command could not be answered.');
  }

  protected override connectTimeoutText = (ms: number) => `Slack Socket Mode did not become ready within ${ms}ms`;
}

/** Slack's client says that a scope is missing, but not which. */
function throwWithScope(error: unknown): never {
  const { data } = error as { data?: { error?: string; needed?: string } };
  throw data?.error === 'missing_scope' ? new PlatformRefusal(`The Slack app lacks the scope ${data.needed}`) : error;
}

async function openChat(web: WebClient, users: string): Promise<string> {
  const { channel } = await web.conversations.open({ users });
  if (!channel?.id) throw new Error('Slack could not open the owner DM');
  return channel.id;
}

/** Slack takes Markdown here, and in angle brackets links that look like something else: those become words. */
async function replyInChannel(web: WebClient, channel: string, text: string): Promise<void> {
  const markdown_text = truncate(escapeSigns(text, '<'), textMax);
  await web.apiCall('chat.postMessage', { channel, markdown_text });
}

/** The client library need not log: it reports the same by errors and events. */
const silentLogger = (level: LogLevel): Logger => ({
  debug: () => {},
  info: () => {},
  warn: () => {},
  error: () => {},
  setLevel: () => {},
  getLevel: () => level,
  setName: () => {},
});
