/*
 * Finds the handler for a slash command and journals the command's course. An adapter registers
 * handlers while it starts and then passes incoming commands to `execute`, which wraps `reply` so
 * that answers are journaled too. Both sides normalize names the same way, so "/Status" finds the
 * handler registered as "status".
 */
import { randomUUID } from 'node:crypto';
import { formatAdapterError } from './adapter-error.ts';
import type { CommandContext, CommandHandler, ConnectorCommands } from './connector-adapter.ts';
import { noRecorder, pseudonymizeExternalId, type ConnectorIOInput, type ConnectorIORecorder } from './io-journal.ts';

/** Without its slash and in small letters. The adapter has taken off the bot's name before. */
const normalizeCommand = (command: string): string => command.replace(/^\//, '').trim().toLowerCase();

/** The slash commands of one adapter, for one start of it; each is journaled. */
export class CommandRegistry implements ConnectorCommands {
  readonly #connectorId: string;
  readonly #recorder: ConnectorIORecorder;
  readonly #describe: (error: unknown) => string;
  readonly #handlers = new Map<string, CommandHandler>();

  /** `describe` gives the text of an error without the adapter's secrets. */
  constructor(connectorId: string, recorder: ConnectorIORecorder = noRecorder, describe: (error: unknown) => string = formatAdapterError) {
    this.#connectorId = connectorId;
    this.#recorder = recorder;
    this.#describe = describe;
  }

  register(name: string, handler: CommandHandler): void {
    const command = normalizeCommand(name);
    // A lone "/" ends up here too, since the slash is taken off first.
    if (command === '') throw new Error('Connector command name cannot be empty');
    if (this.#handlers.has(command)) throw new Error(`Connector command already registered: ${command}`);
    this.#handlers.set(command, handler);
  }

  async execute(context: CommandContext): Promise<boolean> {
    const command = normalizeCommand(context.command);
    const handler = this.#handlers.get(command);
    // An unknown command leaves no trace in the journal.
    if (handler === undefined) return false;
    // Shared by all records of this one execution, so that replies and a failure can be matched to
    // their command.
    const correlationId = `command-${randomUUID()}`;
    const record = (event: Pick<ConnectorIOInput, 'direction' | 'stage' | 'payload'>) =>
      this.#recorder.record({ correlationId, connectorId: this.#connectorId, ...event });
    // Pseudonyms are for the journal only; the handler gets the real ids through `...context`.
    const [user, chat] = [context.userId, context.chatId].map(pseudonymizeExternalId);
    await record({ direction: 'inbound', stage: 'command.received', payload: { command, user, chat } });
    try {
      await handler({
        ...context,
        command,
        reply: async (message) => {
          // Recorded before sending, so "command.replied" also stands for a reply that then fails.
          // If the handler lets that error through, "command.failed" follows it.
          await record({ direction: 'outbound', stage: 'command.replied', payload: { message } });
          await context.reply(message);
        },
      });
    } catch (error) {
      // Only the journal gets the described text; the caller gets the original error.
      await record({ direction: 'outbound', stage: 'command.failed', payload: { error: this.#describe(error) } });
      throw error;
    }
    return true;
  }
}
