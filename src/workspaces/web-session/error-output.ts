import { StringDecoder } from 'node:string_decoder';
import { redact } from '@corvask/base/redact.ts';
import stripAnsi from 'strip-ansi';

const STDERR_MAX_CHARS = 65_536;

const redactedPlainText = (text: string): string => redact(stripAnsi(text));

/** The end of what an agent writes to its standard error, without colours and keys. */
export class ErrorOutput {
  readonly #decoder = new StringDecoder();
  #lines = '';
  /** The line that is being written, as it came: a key in it may not be whole yet. */
  #partialLine = '';

  write(chunk: Buffer): void {
    const text = this.#decoder.write(chunk);
    const end = text.lastIndexOf('\n') + 1;
    if (end > 0) {
      this.#appendLines(this.#partialLine + text.slice(0, end));
      this.#partialLine = '';
    }
    this.#partialLine += text.slice(end);
    if (this.#partialLine.length <= STDERR_MAX_CHARS) return;
    this.#appendLines(this.#partialLine);
    this.#partialLine = '';
  }

  tail(): string {
    return (this.#lines + redactedPlainText(this.#partialLine)).slice(-STDERR_MAX_CHARS);
  }

  #appendLines(text: string): void {
    this.#lines = (this.#lines + redactedPlainText(text)).slice(-STDERR_MAX_CHARS);
  }
}
