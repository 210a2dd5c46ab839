// How much of a conversation is kept for the page. The agent's own record has all of it.
import type { WebMessagePart, WebSessionMessage } from './web-message.ts';

/** In characters: of a part of a message, of a message that is still written, and of a conversation. */
const [MAX_PART_SIZE, MAX_MESSAGE_SIZE] = [1 << 20, 4 << 20];
export const MAX_CONVERSATION_SIZE = 32 << 20;
/** A message with more parts goes on in a new one: each change of a message copies the list. */
const MAX_MESSAGE_PARTS = 500;

/** What a value takes besides its text. */
const VALUE_SIZE = 50;
const knownSizes = new WeakMap<object, number>();

/** Looks at each object once. */
export function sizeOf(value: unknown): number {
  if (typeof value === 'string') return value.length;
  if (typeof value !== 'object' || value === null) return VALUE_SIZE;
  let size = knownSizes.get(value);
  if (size === undefined) {
    size = VALUE_SIZE;
    for (const name in value) size += sizeOf(value[name as keyof typeof value]);
    knownSizes.set(value, size);
  }
  return size;
}

/** Whether an answer is to go on in a new message. */
export const isFull = (parts: readonly WebMessagePart[]): boolean =>
  parts.length >= MAX_MESSAGE_PARTS || parts.reduce((size, part) => size + sizeOf(part), 0) > MAX_MESSAGE_SIZE;

/** The message as a page can show it: what is too long ends in "…". */
export function shortenToFit(message: WebSessionMessage): WebSessionMessage {
  if (sizeOf(message) <= MAX_PART_SIZE) return message;
  if (!('content' in message) || typeof message.content === 'string') return cutValue(message, { size: MAX_PART_SIZE });
  const content = message.content.map((part) => (sizeOf(part) <= MAX_PART_SIZE ? part : cutValue(part, { size: MAX_PART_SIZE })));
  // One that already fits stays the same object: by that, pages are told what has changed.
  return content.every((part, index) => part === message.content[index]) ? message : { ...message, content };
}

/** The message in about so many characters, with something of each part. */
export function shortenTo(message: WebSessionMessage, size: number): WebSessionMessage {
  if (!('content' in message) || typeof message.content === 'string') return cutValue(message, { size });
  const { length } = message.content;
  return { ...message, content: message.content.map((part) => cutValue(part, { size: size / length })) };
}

/** A copy with as much of the value as there is room for, from its beginning on. Takes that off `room`. */
function cutValue<T>(value: T, room: { size: number }): T {
  if (typeof value === 'string') {
    const shortText = value.length <= room.size ? value : `${value.slice(0, room.size)}…`;
    room.size -= shortText.length;
    return (shortText === value ? value : Buffer.from(shortText).toString()) as T; // a mere part would hold all of the text in memory
  }
  if (typeof value !== 'object' || value === null) return value;
  const copy = (Array.isArray(value) ? [] : {}) as T & object;
  for (const name in value) {
    room.size -= VALUE_SIZE;
    if (room.size <= 0) break;
    copy[name] = cutValue(value[name], room);
  }
  return copy;
}
