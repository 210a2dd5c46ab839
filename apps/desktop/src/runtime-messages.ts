import { isRecord } from '@corvask/base/is-record.ts';
import { handleTerminalMessage } from './terminal-channel.ts';
import { handleWebAnswer } from './web-channel.ts';

/** Takes what the runtime sends over its message channel. False for a message that is meant for somebody else. */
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
