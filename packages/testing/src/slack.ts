import type { WebSocket } from 'ws';
import { ChatPlatform, textField, type PlatformCall } from './chat-platform.ts';

/** The direct channel between a user and the app. */
const channelOf = (userId: string): string => `D${userId}`;

/** Slack's own commands; the list is remembered, and `/status` also known from public reports. */
const reserved = new Set(['/status', '/invite', '/join', '/leave', '/me', '/msg', '/open', '/remind', '/search', '/who']);

/** What the app's calls need. */
const scopes: readonly [calls: RegExp, scope: string][] = [
  [/^conversations\.open$/, 'im:write'],
  [/^chat\./, 'chat:write'],
  [/^files\./, 'files:write'],
];

/** Slack's Web API and Socket Mode as one app sees them, with the people who talk to that app. */
export class Slack extends ChatPlatform {
  override readonly hosts = /^((www|files|wss-primary)\.)?slack\.com$/;
  /** What the app has written, a file as "file" and its name. */
  readonly messages: { channel: string; text: string }[] = [];
  /** Its document: one message a second in a channel, and short bursts. How long a burst may be is a guess. */
  protected override readonly pace = { burst: 10, everyMs: 1000 };
  /** Of those that the app needs, the one that its owner has forgotten. */
  missingScope: string | undefined;
  /** The token with which the app opened its sockets. */
  appToken: string | undefined;

  /** By envelope: called when the app has acknowledged it. */
  readonly #envelopes = new Map<string, () => void>();
  /** Where the app may write: it has not been invited into other channels, and is not part of the chats between two people. */
  readonly #opened = new Set<string>();
  readonly #uploads = new Map<string, string>();

  chatWith = (userId: string): string[] =>
    this.messages.filter(({ channel }) => channel === channelOf(userId)).map((message) => message.text);

  /**
   * A user gives a command, "/link CODE", in his chat with the app or elsewhere; gives what the app has written to him, once
   * that is something.
   */
  async say(userId: string, text: string, channel: string = channelOf(userId)): Promise<string[]> {
    const [command = '', ...words] = text.split(' ');
    if (reserved.has(command)) throw new Error(`Slack keeps ${command} for itself: no app can have it`);
    const before = this.messages.length;
    const written = () => this.messages.slice(before).filter((message) => message.channel === channelOf(userId));
    await this.sendToApp('slash_commands', { command, text: words.join(' '), user_id: userId, channel_id: channel, team_id: 'T1' });
    return this.waitForTexts(written);
  }

  /** Sends the app an event; settles when it has acknowledged it. */
  async sendToApp(type: string, payload: object): Promise<void> {
    const envelope_id = this.newId();
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#envelopes.set(envelope_id, resolve);
    for (const socket of this.sockets) {
      socket.send(JSON.stringify({ type, envelope_id, payload, accepts_response_payload: true }));
    }
    await promise;
  }

  /** Slack ends connections now and then, and says so before. */
  refreshSockets(): void {
    for (const socket of this.sockets) socket.send(JSON.stringify({ type: 'disconnect', reason: 'refresh_requested' }));
  }

  protected override onSocketOpened(socket: WebSocket): void {
    const beat = setInterval(() => socket.ping(), 5000);
    socket.on('close', () => clearInterval(beat));
    socket.on('message', (data: Buffer) => {
      const { envelope_id } = JSON.parse(data.toString()) as { envelope_id: string };
      this.#envelopes.get(envelope_id)?.();
      this.#envelopes.delete(envelope_id);
    });
    socket.send(JSON.stringify({ type: 'hello', num_connections: 1 }));
  }

  protected override refusalResponse(reason: string): Response {
    return Response.json({ ok: false, error: reason });
  }

  protected override tooFastResponse(seconds: number): Response {
    return Response.json({ ok: false, error: 'ratelimited' }, { status: 429, headers: { 'retry-after': String(Math.ceil(seconds)) } });
  }

  protected override answer({ url, headers, fields }: PlatformCall): unknown {
    const method = url.pathname.split('/').at(-1) ?? '';
    if (url.pathname.startsWith('/upload/')) return new Response('OK');
    if (this.loginRefused) return { ok: false, error: 'invalid_auth' };
    const scope = scopes.find(([calls]) => calls.test(method))?.[1];
    if (scope !== undefined && scope === this.missingScope)
      return { ok: false, error: 'missing_scope', needed: scope, provided: 'commands' };
    if (method === 'apps.connections.open') {
      this.appToken = headers.authorization?.replace('Bearer ', '');
      return { ok: true, url: url.hostname === '127.0.0.1' ? this.url.replace('http', 'ws') : 'wss://wss-primary.slack.com/link' };
    }
    if (method === 'auth.test') return { ok: true, user_id: 'UBOT', bot_id: 'B1' };
    if (method === 'conversations.open') {
      const id = channelOf(textField(fields, 'users'));
      this.#opened.add(id);
      return { ok: true, channel: { id } };
    }
    const channel = textField(fields, 'channel');
    if (method === 'chat.postMessage' && !this.#opened.has(channel)) return { ok: false, error: 'channel_not_found' };
    return this.answerSend(() => this.#perform(method, url, fields), method === 'chat.postMessage' ? channel : undefined);
  }

  #perform(method: string, { origin, hostname }: URL, fields: Record<string, unknown>): unknown {
    switch (method) {
      case 'chat.postMessage':
        return this.#post(textField(fields, 'channel'), textField(fields, 'text'), textField(fields, 'markdown_text'));
      case 'files.getUploadURLExternal': {
        const file_id = `F${this.newId()}`;
        this.#uploads.set(file_id, textField(fields, 'filename'));
        const base = hostname === '127.0.0.1' ? origin : 'https://files.slack.com';
        return { ok: true, file_id, upload_url: `${base}/upload/${file_id}` };
      }
      case 'files.completeUploadExternal': {
        const files = JSON.parse(textField(fields, 'files')) as { id: string }[];
        for (const { id } of files) this.#write(textField(fields, 'channel_id'), `file ${this.#uploads.get(id)}`);
        return { ok: true, files };
      }
      default:
        return { ok: false, error: 'unknown_method' };
    }
  }

  #post(channel: string, text: string, markdown: string): unknown {
    if (text !== '' && markdown !== '') return { ok: false, error: 'markdown_text_conflict' };
    if (markdown.length > 12_000) return { ok: false, error: 'msg_too_long' };
    if (text === '' && markdown === '') return { ok: false, error: 'no_text' };
    return this.#write(channel, markdown === '' ? readSlackText(text) : readSlackMarkdown(markdown));
  }

  #write(channel: string, text: string): unknown {
    this.messages.push({ channel, text });
    this.wakeReaders();
    return { ok: true, channel, ts: `${this.newId()}.0001`, message: { text } };
  }
}

/** Text as Slack shows it: in angle brackets stands what becomes a link, behind its label if it has one. */
const readSlackText = (text: string): string =>
  text
    .replace(/<([^<>|]+)(?:\|([^<>]*))?>/g, (_, target: string, label?: string) => label ?? target)
    .replace(/&(lt|gt|amp);/g, (_, name: string) => ({ lt: '<', gt: '>' })[name] ?? '&');

/** As far as reports need it. Whether angle brackets mean in Markdown what they do in text is not documented: here they do. */
const readSlackMarkdown = (markdown: string): string =>
  markdown
    .split(/(`[^`]+`)/)
    .map((words, index) => (index % 2 === 1 ? words : readSlackText(words.replaceAll('**', '').replaceAll('\\<', '&lt;'))))
    .join('')
    .replace(/\\([!-/:-@[-`{-~])/g, '$1');
