import type { ChildProcess, Serializable } from 'node:child_process';

/**
 * Sends a message to a child. If the child has ended, `onError` is called and nothing is thrown: an uncaught error
 * would end the shell.
 */
export function sendNerithMessage(child: ChildProcess, message: Serializable, onError: (error: Error) => void = () => undefined): void {
  try {
    child.send(message, (error) => {
      if (error) onError(error);
    });
  } catch (error) {
    onError(error instanceof Error ? error : new Error(String(error)));
  }
}
