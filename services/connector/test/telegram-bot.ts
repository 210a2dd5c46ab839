// The Telegram adapter as the service runs it, with its real client, towards a Telegram of the test's own.
import type { ConnectorSettingValue } from '@corvask/connector-protocol/connector-definition.ts';
import { Telegram } from '@corvask/testing/telegram.ts';
import { expect } from 'vitest';
import type { InboxReader } from '#src/core/inbox-store.ts';
import { telegramConnectorRegistration, type TelegramAdapterOptions } from '../src/adapters/telegram.ts';
import { CommandRegistry } from '../src/core/command-registry.ts';
import type { ConnectorAdapterContext } from '../src/core/connector-adapter.ts';
import type { AdapterUnderTest } from './adapter-suite.ts';

export const owner = '1001';
export const stranger = '1002';
export const botToken = '123456789:AAHnot-a_real/token';
export const emptyInbox: InboxReader = { read: async () => ({ entries: [], hasMore: false }), get: async () => null };

/** Telegram as every adapter is tested. */
export async function openTelegram(options: Partial<TelegramAdapterOptions> = {}) {
  const platform = await new Telegram().open();
  return {
    platform,
    registration: telegramConnectorRegistration({ inbox: emptyInbox, apiRoot: platform.url, retryDelayMs: 20, ...options }),
    settings: { botToken },
    people: { owner, stranger },
    say: (userId: string, text: string) => platform.say(userId, text),
    received: () => platform.chatWith(owner).map(({ text }) => text),
    refuse: (reason: string) => {
      platform.refusal = reason;
    },
    fallSilent: () => platform.fallSilent(),
    [Symbol.asyncDispose]: () => platform[Symbol.asyncDispose](),
  } satisfies AdapterUnderTest & { platform: Telegram };
}

export interface TelegramBotOptions extends Partial<TelegramAdapterOptions> {
  /** What the bot finds instead of a service that takes everything. */
  services?: Partial<ConnectorAdapterContext>;
  settings?: Record<string, ConnectorSettingValue>;
}

/** A bot that is up and linked. */
export async function openTelegramBot({ services, settings, ...options }: TelegramBotOptions = {}) {
  await using started = new AsyncDisposableStack(); // closed here if the bot does not come up
  const telegram = started.use(await new Telegram().open());
  const adapter = telegramConnectorRegistration({ inbox: emptyInbox, apiRoot: telegram.url, retryDelayMs: 50, ...options }).create();
  const end = new AbortController();
  /** What the bot has asked of the service, as the names and contents of the calls. */
  const asked: [string, unknown][] = [];
  const note = (name: string) => async (content: unknown) => {
    asked.push([name, content]);
    return `${name}-${asked.length}`;
  };
  const context: ConnectorAdapterContext = {
    signal: end.signal,
    commands: new CommandRegistry('telegram'),
    updateSettings: async (patch) => {
      await note('settings')(patch);
    },
    getServiceStatus: () => 'healthy',
    sendTest: async () => 'probe-1',
    forwardOwnerText: async (message) => {
      await note('text')(message);
    },
    enqueueArtifactRequest: note('file'),
    enqueueUtaRequest: note('uta'),
    ...services,
  };
  await adapter.start({ enabled: true, settings: { botToken, ownerUserId: owner, chatId: owner, ...settings } }, context);
  started.defer(async () => {
    end.abort();
    await adapter.stop();
  });
  await expect.poll(() => adapter.health().status).toBe('healthy');
  const running = started.move();
  return {
    telegram,
    adapter,
    asked,
    /** The newest page or message of the owner's chat: its text, and the labels of its buttons by row. */
    newestPage: () => {
      const { text = '', buttons = [] } = telegram.chatWith(owner).at(-1) ?? {};
      return { text, buttons: buttons.map((row) => row.map((button) => button.text)) };
    },
    [Symbol.asyncDispose]: () => running.disposeAsync(),
  };
}
