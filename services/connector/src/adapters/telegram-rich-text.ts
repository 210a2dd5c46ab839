// The owner gets every text, in the best form that Telegram takes: as rich text, in its own Markdown, or plain.
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { TELEGRAM_PLAIN_TEXT_MAX } from '@corvask/connector-protocol/owner-chat.ts';
import type { Api, GrammyError } from 'grammy';
import type { CallPlatform } from '../core/sending-queue.ts';
import { toRichMessage } from './telegram-blocks.ts';
import { toTelegramMarkdownV2 } from './telegram-markdown-v2.ts';

/** The private chat with the owner, over the connection of the moment. */
export interface OwnerTelegram {
  api: Api;
  chatId: string;
}

export interface RichText {
  markdown: string;
  plain?: string;
}

/**
 * Without the picture and title of a page whose address stands in the text: an agent would choose what the owner sees above his buttons.
 */
export const withoutLinkPreview = { link_preview_options: { is_disabled: true } };

/** Settles once it is sent. Only a text that Telegram has refused is sent again in another form. */
export async function sendTelegramRichText(
  { markdown, plain = markdown }: RichText,
  callPlatform: CallPlatform<OwnerTelegram>,
): Promise<void> {
  const forms: [failure: string, send: (chat: OwnerTelegram) => Promise<unknown>][] = [
    ['rich message fell back', ({ api, chatId }) => api.sendRichMessage(chatId, toRichMessage(markdown))],
    [
      'MarkdownV2 fell back to plain text',
      ({ api, chatId }) => api.sendMessage(chatId, toTelegramMarkdownV2(markdown), { ...withoutLinkPreview, parse_mode: 'MarkdownV2' }),
    ],
  ];
  for (const [failure, send] of forms) {
    try {
      await callPlatform(send, { isRepeatable: true });
      return;
    } catch (error) {
      if (!isRecoverableRichMessageError(error)) throw error;
      console.warn(`[connector] Telegram ${failure}: ${errorMessage(error)}`);
    }
  }
  for (const chunk of splitTelegramPlainText(plain)) {
    if (chunk.trim() === '') continue;
    await callPlatform(({ api, chatId }) => api.sendMessage(chatId, chunk, withoutLinkPreview), { isRepeatable: true });
  }
}

/** What Telegram answered when it refused a call; undefined when the call may have been carried out. */
export function telegramRefusal(error: unknown): { code: number; description: string } | undefined {
  if (!isRecord(error)) return undefined;
  const { error_code: code, description } = error;
  return typeof code === 'number' && typeof description === 'string' ? { code, description: description.toLowerCase() } : undefined;
}

/** Whether a call has got no answer: it may have been carried out, and the platform may be gone. */
export const isUnanswered = (error: unknown): boolean => error instanceof Error && error.name === 'HttpError';

/** Whether the same text may pass in a simpler form. Telegram has many words for what it does not take in a text. */
const isRecoverableRichMessageError = (error: unknown): boolean => [400, 404].includes(telegramRefusal(error)?.code ?? 0);

/** For how long Telegram wants no more, in milliseconds; undefined when a call has failed for another reason. */
export function telegramRetryDelay(error: unknown): number | undefined {
  if (telegramRefusal(error)?.code !== 429) return undefined;
  return ((error as GrammyError).parameters.retry_after || 1) * 1000;
}

const graphemes = new Intl.Segmenter(undefined, { granularity: 'grapheme' });

/** In parts that Telegram takes, cut between paragraphs, lines or words where that leaves no part too short. */
export function splitTelegramPlainText(text: string): string[] {
  const chunks: string[] = [];
  let rest = text;
  while (rest.length > TELEGRAM_PLAIN_TEXT_MAX) {
    const candidate = rest.slice(0, telegramChunkEnd(rest));
    const breaks = ['\n\n', '\n', ' ', '\t'].map((mark) => (candidate.includes(mark) ? candidate.lastIndexOf(mark) + mark.length : -1));
    const end = breaks.find((place) => place >= Math.floor(candidate.length / 2)) ?? candidate.length;
    chunks.push(rest.slice(0, end));
    rest = rest.slice(end);
  }
  return rest === '' ? chunks : [...chunks, rest];
}

/** The end of the last character, as a reader sees them, that fits into a message. One that fits into none is cut. */
function telegramChunkEnd(text: string): number {
  const next = graphemes.segment(text.slice(0, 2 * TELEGRAM_PLAIN_TEXT_MAX)).containing(TELEGRAM_PLAIN_TEXT_MAX);
  if (next !== undefined && next.index > 0) return next.index;
  return text.slice(0, TELEGRAM_PLAIN_TEXT_MAX).replace(/[\uD800-\uDBFF]$/, '').length;
}
