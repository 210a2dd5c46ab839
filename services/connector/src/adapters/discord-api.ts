import { PlatformRefusal, refuseCaptivePortal } from '../core/adapter-error.ts';
import type { DecodedAttachment } from '../core/attachment-content.ts';
import { MESSAGE_LIMIT_MS } from '../core/sending-queue.ts';

const API_URL = 'https://discord.com/api/v10';
const CALL_LIMIT_MS = 10_000;

export type DiscordFile = Pick<DecodedAttachment, 'filename' | 'content'>;

export type DiscordApi = ReturnType<typeof createDiscordApi>;

/** Calls Discord as a bot, or another address than its own. */
export function createDiscordApi({ token, url = API_URL }: { token: string; url?: string | undefined }) {
  return async (method: string, path: string, json?: object, file?: DiscordFile): Promise<unknown> => {
    const response = await fetch(`${url}${path}`, {
      method,
      headers: {
        authorization: `Bot ${token}`,
        'user-agent': 'DiscordBot (Brivora, 1.0)', // it turns other forms away
        ...(json !== undefined && file === undefined && { 'content-type': 'application/json' }),
      },
      body: json === undefined ? null : file === undefined ? JSON.stringify(json) : formOf(json, file),
      signal: AbortSignal.timeout(path.endsWith('/messages') ? MESSAGE_LIMIT_MS : CALL_LIMIT_MS),
    });
    refuseCaptivePortal(response.ok, response.headers.get('content-type'));
    const text = await response.text();
    if (response.ok) return text === '' ? undefined : JSON.parse(text);
    const reason = `Discord answered ${response.status}: ${text.slice(0, 500)}`;
    if (response.status >= 500) throw new Error(reason);
    throw new PlatformRefusal(reason, response.status === 429 ? (Number(response.headers.get('retry-after')) || 1) * 1000 : undefined);
  };
}

function formOf(json: object, { filename, content }: DiscordFile): FormData {
  const form = new FormData();
  form.set('payload_json', JSON.stringify(json));
  form.set('files[0]', new Blob([content]), filename);
  return form;
}
