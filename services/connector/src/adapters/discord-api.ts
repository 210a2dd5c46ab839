import type { Clock } from '@corvask/base/clock.ts';
import type { DecodedAttachment } from '../core/attachment-content.ts';
import { pause } from '../core/long-connection.ts';

const API_URL = 'https://discord.com/api/v10';
const CALL_LIMIT_MS = 10_000;
const FILES_LIMIT_MS = 60_000;
const MOST_WAITS = 3;
const LONGEST_WAIT_S = 10;

/** Discord has answered, and said no. */
export class DiscordRefusal extends Error {}

export type DiscordFile = Pick<DecodedAttachment, 'filename' | 'content'>;

export interface DiscordApiOptions {
  token: string;
  /** Another address than Discord's. */
  url?: string | undefined;
  /** Once it comes, nothing that waits goes out any more. */
  stopped: AbortSignal;
  clock: Clock;
}

export type DiscordApi = ReturnType<typeof createDiscordApi>;

/**
 * Calls Discord as a bot. What was refused for coming too fast goes out again after the pause that Discord asks for; whatever
 * else fails may have arrived, or would arrive too late.
 */
export function createDiscordApi({ token, url = API_URL, stopped, clock }: DiscordApiOptions) {
  return async (method: string, path: string, json?: object, files: readonly DiscordFile[] = []): Promise<unknown> => {
    for (let waits = 0; ; waits += 1) {
      const response = await fetch(`${url}${path}`, {
        method,
        headers: {
          authorization: `Bot ${token}`,
          'user-agent': 'DiscordBot (Brivora, 1.0)', // it turns other forms away
          ...(json !== undefined && files.length === 0 && { 'content-type': 'application/json' }),
        },
        body: json === undefined ? null : files.length === 0 ? JSON.stringify(json) : formOf(json, files),
        signal: AbortSignal.timeout(files.length === 0 ? CALL_LIMIT_MS : FILES_LIMIT_MS),
      });
      const text = await response.text();
      if (response.ok) return text === '' ? undefined : JSON.parse(text);
      const waitS = response.status === 429 ? Number(response.headers.get('retry-after') ?? Infinity) : Infinity;
      if (waits === MOST_WAITS || !(waitS <= LONGEST_WAIT_S)) {
        const reason = `Discord answered ${response.status}: ${text.slice(0, 500)}`;
        throw response.status < 500 ? new DiscordRefusal(reason) : new Error(reason);
      }
      await pause(waitS * 1000, stopped, clock);
      stopped.throwIfAborted();
    }
  };
}

function formOf(json: object, files: readonly DiscordFile[]): FormData {
  const form = new FormData();
  form.set('payload_json', JSON.stringify(json));
  for (const [index, { filename, content }] of files.entries()) form.set(`files[${index}]`, new Blob([content]), filename);
  return form;
}
