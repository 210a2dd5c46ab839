import { errorMessage } from '@corvask/base/error-code.ts';
import { parseForeignJson } from '@corvask/base/foreign-json.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { redact } from '@corvask/base/redact.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import { lineReader } from './line-reader.ts';
import { cutNesting } from './nesting.ts';
import type { MessageChannel, WebSessionProcess } from './web-transport.ts';

/** A line may tell a whole conversation of years. */
const MAX_VALUES = 500_000;
const LOGGED_CHARS = 500;

type Handler = Parameters<MessageChannel['onMessage']>[0];

/** Talks with an agent through its standard input and output. Whatever else it prints there is logged and changes nothing. */
export class ChildJsonlChannel implements MessageChannel {
  readonly #pipes: Pick<WebSessionProcess, 'stdin' | 'stdout'>;
  readonly #log: Pick<StructuredLogger, 'warn' | 'error'>;
  readonly #handlers: Handler[] = [];
  #closed = false;
  #hasEnded = false;

  constructor(pipes: Pick<WebSessionProcess, 'stdin' | 'stdout'>, log: Pick<StructuredLogger, 'warn' | 'error'>) {
    this.#pipes = pipes;
    this.#log = log;
    // An agent may close them at any time. `send` fails then; without this listener the error would end our process.
    for (const pipe of [pipes.stdin, pipes.stdout]) pipe.on('error', () => undefined);
  }

  get closed(): boolean {
    return this.#closed;
  }

  /** Begins to read. All handlers have to be added before. */
  attach(): void {
    const onTooLong = () => this.#log.warn('web_session.line_too_long');
    this.#pipes.stdout.on('data', lineReader({ onLine: (line) => this.#receiveLine(line), onTooLong }));
  }

  onMessage(handler: Handler): void {
    this.#handlers.push(handler);
  }

  async send(message: object): Promise<void> {
    if (this.#hasEnded) throw new Error('process stdin is closed');
    const line = `${JSON.stringify(message)}\n`;
    await new Promise<void>((written, failed) => {
      this.#pipes.stdin.write(line, (error) => (error ? failed(error) : written()));
    });
  }

  /** Ends the agent's input, after the answers that are just being given. What it still says arrives. */
  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    setImmediate(() => {
      this.#hasEnded = true;
      this.#pipes.stdin.end();
    });
  }

  #receiveLine(line: string): void {
    if (line.trim() === '') return;
    let message: unknown;
    try {
      message = cutNesting(parseForeignJson(line, MAX_VALUES));
    } catch (error) {
      const loggedLine = redact(line.slice(0, 2 * LOGGED_CHARS)).slice(0, LOGGED_CHARS);
      this.#log.warn('web_session.non_json_stdout', { error: redact(errorMessage(error)), line: loggedLine });
      return;
    }
    if (!isRecord(message)) return;
    for (const handler of this.#handlers) {
      try {
        handler(message);
      } catch (error) {
        this.#log.error('web_session.handler_failed', { error });
      }
    }
  }
}
