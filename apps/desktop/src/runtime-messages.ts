import { isRecord } from '@corvask/base/is-record.ts';
import { handleWebAnswer } from './web-channel.ts';

/** Takes what the runtime sends over its message channel. False for a message that is meant for somebody else. */
export function handleBrivoraIpcMessage(message: unknown): boolean {
  if (!isRecord(message) || message['type'] !== 'brivora:web:response') return false;
  handleWebAnswer(message);
  return true;
}
