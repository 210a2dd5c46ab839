import type { WebSocket } from 'ws';
import { ChatPlatform, textField, type PlatformCall } from './chat-platform.ts';

interface Command {
  name: string;
  options?: { name: string; type: number }[];
}

interface Interaction {
  answers: string[];
  /** Called when the bot has answered for good. */
  settle: () => void;
}

const applicationId = '100';
const bot = { id: applicationId, username: 'brivora', discriminator: '0', global_name: null, avatar: null, bot: true };
const user = (id: string) => ({ id, username: `user${id}`, discriminator: '0', global_name: null, avatar: null });
/** The channel between a user and the bot. */
const channelOf = (userId: string) => ({ id: `9${userId}`, type: 1, last_message_id: null, flags: 0, recipients: [user(userId)] });

/** Discord's API and gateway as one bot sees them, with the people who talk to that bot. */
export class Discord extends ChatPlatform {
  override readonly hosts = /^(discord\.com|gateway\.discord\.gg)$/;
  readonly applicationId = applicationId;
  /** What the bot has written, a file as "file" and its name. */
  readonly messages: { userId: string; text: string }[] = [];
  readonly #nonces = new Set<unknown>();
  /** The commands that the bot has published. */
  commands: Command[] = [];
  /** Remembered: Discord names its limits only in its answers, and has let five messages pass in five seconds. */
  protected override readonly pace = { burst: 5, everyMs: 1000 };
  /** Whether the gateway answers the bot's signs of life. */
  answersHeartbeats = true;
  /** The most bytes that a file may have. */
  fileLimit = 10_485_760;
  /** Whether it still waits for answers to commands. */
  takesCommandAnswers = true;

  readonly #interactions = new Map<string, Interaction>();
  #sequence = 0;

  chatWith = (userId: string): string[] => this.messages.filter((message) => message.userId === userId).map(({ text }) => text);

  /** A user gives a command, "/link CODE", in his chat with the bot. Returns the answer, once it has come. */
  async say(userId: string, text: string): Promise<string[]> {
    const [name = '', ...words] = text.slice(1).split(' ');
    const [option] = this.commands.find((command) => command.name === name)?.options ?? [];
    const options = option && words.length > 0 ? [{ name: option.name, type: option.type, value: words.join(' ') }] : [];
    return this.interact(userId, { type: 2, data: { id: '5', name, type: 1, options } });
  }

  /** A user sends an interaction to the bot. Returns the answer, once it has come. */
  async interact(userId: string, content: { type: number; data: object }): Promise<string[]> {
    const id = this.newId();
    const { promise, resolve } = Promise.withResolvers<void>();
    const interaction = { answers: [], settle: resolve };
    this.#interactions.set(id, interaction);
    const channel = channelOf(userId);
    this.#dispatch('INTERACTION_CREATE', {
      ...content,
      id,
      token: `token-${id}`,
      application_id: applicationId,
      version: 1,
      user: user(userId),
      channel,
      channel_id: channel.id,
      context: 1,
      authorizing_integration_owners: {},
      entitlements: [],
      app_permissions: '0',
      locale: 'en-US',
      attachment_size_limit: this.fileLimit,
    });
    await promise;
    return interaction.answers;
  }

  /** The gateway ends all connections with a reason of its own, 4004 for a token that is no longer valid. */
  closeGateway(code: number): void {
    for (const gateway of this.sockets) gateway.close(code);
  }

  protected override onSocketOpened(socket: WebSocket): void {
    socket.on('message', (data: Buffer) => {
      const { op } = JSON.parse(data.toString()) as { op: number };
      if (op === 1 && this.answersHeartbeats) socket.send(JSON.stringify({ op: 11 }));
      else if (op === 6) this.#dispatch('RESUMED', {}, [socket]);
      else if (op === 2) this.#identified(socket);
    });
    socket.send(JSON.stringify({ op: 10, d: { heartbeat_interval: 40_000 } }));
  }

  #identified(socket: WebSocket): void {
    if (this.loginRefused) {
      socket.close(4004);
      return;
    }
    const application = { id: applicationId, flags: 0 };
    this.#dispatch('READY', { v: 10, user: bot, guilds: [], session_id: 'session', application, shard: [0, 1] }, [socket]);
  }

  protected override refusalResponse(reason: string): Response {
    return Response.json({ code: 50_007, message: reason }, { status: 403 });
  }

  protected override tooFastResponse(seconds: number): Response {
    const limits = { 'retry-after': String(Math.ceil(seconds)), 'x-ratelimit-scope': 'user' };
    const answer = { message: 'You are being rate limited.', retry_after: seconds, global: false };
    return Response.json(answer, { status: 429, headers: limits });
  }

  protected override answer({ method, url, fields }: PlatformCall): unknown {
    const [area, id = '', part = '', last = ''] = url.pathname.replace(/^.*?\/v10\//, '').split('/');
    if (area === 'interactions') return this.#answerInteraction(id, fields);
    if (area === 'webhooks') return this.#answerInteraction(part.replace('token-', ''), { type: 4, data: fields });
    if (this.loginRefused) return Response.json({ code: 0, message: '401: Unauthorized' }, { status: 401 });
    if (area === 'applications' && part === 'commands') {
      this.commands = fields as unknown as Command[];
      return fields;
    }
    if (area === 'gateway') {
      const session_start_limit = { total: 1000, remaining: 999, reset_after: 0, max_concurrency: 1 };
      return { url: this.#gatewayUrl(url.hostname), shards: 1, session_start_limit };
    }
    if (area === 'users' && part === 'channels') return channelOf(textField(fields, 'recipient_id'));
    if (area === 'users') return id === '@me' ? bot : user(id);
    if (area === 'channels' && method === 'GET') return channelOf(id.slice(1));
    if (area === 'channels' && part === 'messages' && last === '') return this.answerSend(() => this.#write(id, fields), id);
    return Response.json({ code: 0, message: '404: Not Found' }, { status: 404 });
  }

  #write(channel: string, fields: Record<string, unknown>): unknown {
    const content = contentOf(fields);
    const { nonce, enforce_nonce: isOnce } = fields;
    if (isOnce === true && this.#nonces.has(nonce)) return this.#message(channel, content); // that of before
    if (content.length > 2000) return Response.json({ code: 50_035, message: 'Invalid Form Body' }, { status: 400 });
    const files = Object.values(fields).filter((value) => value instanceof File);
    if (files.some(({ size }) => size > this.fileLimit)) {
      return Response.json({ code: 40_005, message: 'Request entity too large' }, { status: 413 });
    }
    for (const text of [content, ...files.map(({ name }) => `file ${name}`)]) {
      if (text !== '') this.messages.push({ userId: channel.slice(1), text });
    }
    this.#nonces.add(nonce);
    return this.#message(channel, content);
  }

  /** 5 promises an answer for later, which then replaces the promise. */
  #answerInteraction(id: string, fields: Record<string, unknown>): unknown {
    const interaction = this.#interactions.get(id);
    if (interaction === undefined || !this.takesCommandAnswers)
      return Response.json({ code: 10_062, message: 'Unknown interaction' }, { status: 404 });
    const { type, data } = { ...fields, ...payloadOf(fields) } as { type: number; data?: Record<string, unknown> };
    if (type === 4) {
      interaction.answers.push(contentOf(data ?? {}));
      interaction.settle();
      return this.#message('1', '');
    }
    return new Response(null, { status: 204 });
  }

  #message(channel_id: string, content: string) {
    const lists = { mentions: [], mention_roles: [], attachments: [], embeds: [], components: [] };
    const flags = { tts: false, mention_everyone: false, pinned: false, type: 0 };
    const timestamp = '2030-01-01T00:00:00.000Z';
    return { id: this.newId(), channel_id, author: bot, content, timestamp, edited_timestamp: null, ...flags, ...lists };
  }

  #gatewayUrl = (host: string): string => (host === '127.0.0.1' ? this.url.replace('http', 'ws') : 'wss://gateway.discord.gg');

  #dispatch(type: string, data: object, gateways: Iterable<WebSocket> = this.sockets): void {
    this.#sequence += 1;
    for (const gateway of gateways) gateway.send(JSON.stringify({ op: 0, t: type, s: this.#sequence, d: data }));
  }
}

/** A form with files has the other members in one text. */
const payloadOf = ({ payload_json: payload }: Record<string, unknown>): Record<string, unknown> =>
  typeof payload === 'string' ? (JSON.parse(payload) as Record<string, unknown>) : {};

const contentOf = (fields: Record<string, unknown>): string => textField({ ...fields, ...payloadOf(fields) }, 'content');
