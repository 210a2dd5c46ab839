import type { ChildProcess, Serializable } from 'node:child_process';

/**
 * Sends a message to a child. One that is gone, or goes at this moment, is told to `onError`, never thrown: an error that nobody
 * takes would end the shell.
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
