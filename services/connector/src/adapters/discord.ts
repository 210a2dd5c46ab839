// The owner's bot on Discord: reports and files in his private chat with it, and a few commands there.
import { systemClock } from '@corvask/base/clock.ts';
import { truncate } from '@corvask/base/truncate.ts';
import { DISCORD_CONNECTOR_DEFINITION } from '@corvask/connector-protocol/connector-catalogue.ts';
import * as z from 'zod';
import { PlatformRefusal } from '../core/adapter-error.ts';
import { escapeSigns } from '../core/inbox-message.ts';
import { textSetting } from '../core/owner-link.ts';
import {
  ConnectedAdapter,
  connectedRegistration,
  type ConnectedAdapterOptions,
  type Connection,
  type ConnectionRequest,
  type Destination,
  type OwnerAccount,
} from './connected-adapter.ts';
import { withTablesAsCode } from './markdown-table.ts';
import { createDiscordApi, type DiscordApi, type DiscordFile } from './discord-api.ts';
import { openDiscordGateway } from './discord-gateway.ts';

const definition = DISCORD_CONNECTOR_DEFINITION;
const textMax = 2000;

export const discordConnectorRegistration = (options: ConnectedAdapterOptions) =>
  connectedRegistration(definition, DiscordConnectorAdapter, options);

/** A command in the private chat: one given elsewhere has no `user`. */
const commandSchema = z.object({
  id: z.string(),
  token: z.string(),
  type: z.literal(2),
  channel_id: z.string(),
  user: z.object({ id: z.string() }),
  data: z.object({ type: z.literal(1), name: z.string(), options: z.array(z.object({ value: z.string() })).default([]) }),
});
const gatewaySchema = z.object({ url: z.string(), session_start_limit: z.object({ remaining: z.number(), reset_after: z.number() }) });
const channelSchema = z.object({ id: z.string() });

interface DiscordLink extends Connection {
  api: DiscordApi;
}

type DiscordDestination = Destination<DiscordLink, string>;

class DiscordConnectorAdapter extends ConnectedAdapter<DiscordLink> {
  /** Discord allows a bot 1,000 logins a day. */
  protected override readonly maxRetryDelayMs = 120_000;
  #isPublished = false;

  protected override async openChat({ id }: OwnerAccount, { api }: DiscordLink): Promise<string> {
    return channelSchema.parse(await api('POST', '/users/@me/channels', { recipient_id: id })).id;
  }

  protected override async writeText({ chat, link: { api }, id }: DiscordDestination, markdown: string): Promise<void> {
    // Two bars would hide a text, and in angle brackets Discord has mentions and commands.
    const content = truncate(escapeSigns(withTablesAsCode(markdown), '<', '||'), textMax);
    await api('POST', `/channels/${chat}/messages`, { content, nonce: id, enforce_nonce: true });
  }

  protected override async writeFile({ chat, link: { api } }: DiscordDestination, file: DiscordFile): Promise<void> {
    await api('POST', `/channels/${chat}/messages`, {}, file);
  }

  protected override async connect({ config, signal }: ConnectionRequest): Promise<DiscordLink> {
    const { url: base, proxy, clock = systemClock } = this.options;
    const application = encodeURIComponent(textSetting(config, 'applicationId') ?? '');
    const token = textSetting(config, 'botToken') ?? '';
    const api = createDiscordApi({ token, url: base });
    if (!this.#isPublished) await api('PUT', `/applications/${application}/commands`, commands);
    this.#isPublished = true;
    const { url, session_start_limit: starts } = gatewaySchema.parse(await api('GET', '/gateway/bot'));
    // Discord takes the token away from a bot that goes on.
    if (starts.remaining < 1) throw new Error(`Discord lets the bot connect again in ${Math.ceil(starts.reset_after / 60_000)} minutes`);
    const handleEvent = (event: string, data: unknown) => {
      const command = commandSchema.safeParse(data);
      if (event === 'INTERACTION_CREATE' && command.success) void this.#handleCommand(command.data, application, api);
    };
    const agent = proxy?.nodeFetchAgent?.(url.replace(/^ws/, 'http'));
    return { api, ...(await openDiscordGateway({ url, token, agent, signal, clock, onEvent: handleEvent })) };
  }

  /** Discord waits three seconds for an answer, so it gets one first. A command that it has given up until then does nothing. */
  async #handleCommand({ id, token, channel_id: chatId, user, data }: z.infer<typeof commandSchema>, application: string, api: DiscordApi) {
    const accept = async () => {
      await api('POST', `/interactions/${id}/${token}/callback`, { type: 5 });
    };
    const reply = async (content: string) => {
      await api('PATCH', `/webhooks/${application}/${token}/messages/@original`, { content });
    };
    const act = async () => {
      try {
        await this.reconnectIfUnanswered(accept);
      } catch (error) {
        if (error instanceof PlatformRefusal) return; // the sender of the command has been answered
        throw error;
      }
      await this.runCommand({ command: data.name, argument: data.options[0]?.value, userId: user.id, chatId, reply });
    };
    await this.withFailureReply(act, async () => undefined, 'A command could not be answered.');
  }

  protected override connectTimeoutText = (ms: number) => `Discord gateway did not become ready within ${ms / 1000} seconds`;
}

const linkCode = { type: 3, name: 'code', description: 'The code shown in Brivora → Settings → Connectors', required: false };

/** For those who have added the app to their own account, and there for the private chat with it only. */
const commands = definition.commands.map(({ name, description }) => ({
  type: 1,
  name,
  description,
  integration_types: [1],
  contexts: [1],
  ...(name === 'link' && { options: [linkCode] }),
}));
