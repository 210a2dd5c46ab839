import { isRecord } from '@corvask/base/is-record.ts';
import { handleTerminalMessage } from './terminal-channel.ts';
import { handleWebAnswer } from './web-channel.ts';

/** Handles a message from the runtime. False when it belongs neither to the web channel nor to a terminal. */
export function handleBrivoraIpcMessage(message: unknown): boolean {
  if (!isRecord(message)) return false;
  switch (message['type']) {
    case 'brivora:web:response':
      handleWebAnswer(message);
      return true;
    case 'brivora:pty:server-message':
    case 'brivora:pty:server-close':
      handleTerminalMessage(message);
      return true;
    default:
      return false;
  }
}
