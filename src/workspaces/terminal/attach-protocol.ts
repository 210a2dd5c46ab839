// What a page and a terminal say to each other beside the raw bytes, as JSON text frames.
import { jsonValue } from '@corvask/base/json-value.ts';
import * as z from 'zod';
import { terminalViewAttributesSchema } from './view-attributes.ts';

const size = z.number().positive();

const clientControlSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('resize'), cols: size, rows: size }),
  z.object({ type: z.literal('terminal-view-attributes'), attributes: terminalViewAttributesSchema }),
  /** The page has drawn so many more bytes of output. Once it has said so, the program waits for what is not drawn yet. */
  z.object({ type: z.literal('drawn'), bytes: size }),
]);

export type ClientControlMessage = z.infer<typeof clientControlSchema>;

/** The colours of a terminal take some kilobytes. */
const MAX_CONTROL_BYTES = 64 << 10;

/** Undefined for anything else, which a terminal ignores. */
export const readClientControl = (text: Buffer): ClientControlMessage | undefined =>
  text.length > MAX_CONTROL_BYTES ? undefined : clientControlSchema.safeParse(jsonValue(text.toString())).data;

export type ServerControlMessage =
  | {
      type: 'attached';
      wsId: string;
      sessionId: string;
      name: string;
      /** Changes with each process; positions begin anew with it. */
      pid: number;
      command: readonly string[];
      replayFromSeq: number;
      /** The position of the first byte that follows. */
      seq: number;
      /** Bytes that the client lacks are no longer there. */
      scrollbackTruncated: boolean;
      kittyKeyboardFlags: number;
      colorSchemeUpdatesSubscribed: boolean;
    }
  | { type: 'cursor'; seq: number }
  | { type: 'lifecycle'; kind: 'child-exit'; code: number; signal: number | null };

/** Why the client of a terminal is disconnected, as the code and the text with which its connection is closed. */
export const closeReasons = {
  sessionRequired: [4000, 'session id required'],
  sessionNotFound: [4404, 'session not found'],
  attachFailed: [1011, 'attach failed'],
  tooSlow: [1013, 'Terminal consumer is too slow; reconnect to resume'],
  unread: [1009, 'The program has not read what was typed before'],
  displaced: [4001, 'kicked by new attach'],
  locked: [4409, 'session locked by another controller'],
} as const;
