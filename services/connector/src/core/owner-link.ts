// Who an adapter obeys. Any user of the platform can find a bot and write to it, and the linked owner reads reports, talks to agents and
// sends orders to brokers. So a bot without an owner accepts only the user who sends the code that the settings page shows.
import { randomInt } from 'node:crypto';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import type { ConnectorAdapterConfig } from '@corvask/connector-protocol/connector-config.ts';
import type { ConnectorDefinition } from '@corvask/connector-protocol/connector-definition.ts';
import { secretsOf } from './adapter-error.ts';
import type { AdapterHealthTracker } from './adapter-health.ts';
import type { CommandContext, CommandHandler, ConnectorAdapterContext } from './connector-adapter.ts';

/** How often each stranger gets an answer. Platforms slow down bots that write too much, and answers to the owner would wait too. */
const maxRefusals = 10;
const maxStrangers = 1000;

export interface OwnerLinkOptions {
  definition: ConnectorDefinition;
  config: ConnectorAdapterConfig;
  context: ConnectorAdapterContext;
  health: AdapterHealthTracker;
  /** Whether the bot needs the id of the private chat, too, before it can write to the owner. */
  chatRequired?: boolean;
}

export type OwnerLink = ReturnType<typeof createOwnerLink>;

/**
 * Reads from the settings who the owner is, and registers `link`, `status` (also as `health`) and `test`. To be called once in each start.
 */
export function createOwnerLink({ definition, config, context, health, chatRequired = false }: OwnerLinkOptions) {
  const { id, label, fields } = definition;
  const { commands, signal } = context;
  const hasChat = fields.some(({ key }) => key === 'chatId');
  const links = new WriteQueue();
  const code = newCode();
  let userId = textSetting(config, 'ownerUserId');
  let chatId = hasChat ? textSetting(config, 'chatId') : undefined;
  health.conceal(secretsOf(definition, config));

  const isOwner = (candidate: string): boolean => userId !== undefined && userId === candidate;
  const refusals = new Map<string, number>();
  /**
   * Refuses a command of a stranger. When the answer can't be sent, as to a user who has blocked the bot, that is no failure of the bot.
   */
  const refuse = async ({ userId: stranger, reply }: CommandContext, text: string): Promise<void> => {
    const refusalCount = refusals.get(stranger) ?? 0;
    if (refusalCount >= maxRefusals || (refusalCount === 0 && refusals.size >= maxStrangers)) return;
    refusals.set(stranger, refusalCount + 1);
    await reply(text).catch(() => undefined);
  };
  const register = (name: string, handler: CommandHandler): void =>
    commands.register(name, async (command) =>
      isOwner(command.userId) ? handler(command) : refuse(command, 'This command is only available to the linked owner.'),
    );

  const link = async (command: CommandContext): Promise<string> => {
    if (userId !== undefined && userId !== command.userId) return 'This connector is already linked to another account.';
    if (hasChat && !command.chatId) throw new Error(`${label} private chat ID is missing`);
    if (userId === undefined && command.argument?.trim().toUpperCase() !== code) {
      return 'Send /link with the code shown in Brivora → Settings → Connectors.';
    }
    const ownerSettings = { ownerUserId: command.userId, ...(hasChat && command.chatId && { chatId: command.chatId }) };
    await context.updateSettings(ownerSettings);
    userId = ownerSettings.ownerUserId;
    chatId = ownerSettings.chatId;
    if (!signal.aborted) health.healthy(userId);
    return `${label} is linked to this Brivora installation.`;
  };

  commands.register('link', async (command) => {
    const answer = await links.run(() => link(command));
    await (isOwner(command.userId) ? command.reply(answer) : refuse(command, answer));
  });
  for (const name of ['status', 'health']) {
    register(name, ({ reply }) => reply(`Brivora Connector Service: ${context.getServiceStatus()}. ${label}: ${health.get().status}.`));
  }
  register('test', async ({ reply }) => reply(`Test notification sent. Probe: ${await context.sendTest(id)}`));

  return {
    /** The linked owner's account, and the private chat with him where the platform needs it. */
    get userId() {
      return userId;
    },
    get chatId() {
      return chatId;
    },
    isOwner,
    /** Registers a command that refuses every sender but the owner. */
    register,
    /** To be called whenever the connection has come up. */
    connected(): void {
      if (userId === undefined) health.awaitingLink(code);
      else if (chatRequired && chatId === undefined) health.awaitingLink();
      else health.healthy(userId);
    },
  };
}

/** A setting as text, without the blanks around it; undefined when there is nothing in it. */
export function textSetting({ settings }: Pick<ConnectorAdapterConfig, 'settings'>, key: string): string | undefined {
  const value = settings[key];
  return typeof value === 'string' ? value.trim() || undefined : undefined;
}

/** Without letters and digits that look alike, since the code is typed on a phone. */
const codeLetters = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';
const newCode = (): string => Array.from({ length: 8 }, () => codeLetters[randomInt(codeLetters.length)]).join('');
