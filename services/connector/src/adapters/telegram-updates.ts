// The bot's connection to Telegram: one long request for updates after another. The client library's own loop goes on for ever
// without reporting that it gets no answer, and forgets what it has handled when it is started anew.
import { pause, type Clock } from '@corvask/base/clock.ts';
import { endsWithin } from '@corvask/base/time-limit.ts';
import type { Api } from 'grammy';
import type { Update } from 'grammy/types';
import { clientSignal } from './telegram-chat.ts';
import { telegramRefusal } from './telegram-rich-text.ts';

/**
 * How long Telegram keeps a request open, and how much longer its answer may take. When Telegram falls silent, the loss shows after one
 * full request and a second try, which together must take less than 30 s.
 */
const HOLD_S = 7;
const ANSWER_LIMIT_MS = 6000;
const SECOND_TRY_MS = 1000;
/** How long one update may delay the next, and after how long Telegram is asked again whether it still answers. */
const TURN_MS = 5000;
const SLOW_TURN_MS = 3000;
const STOP_LIMIT_MS = 1500;
const FRESH_MS = 30_000;
/** The most updates that Telegram gives in one answer. */
const MAX_UPDATES = 100;

export const TELEGRAM_RESUME_CHECK_INTERVAL_MS = 15_000;
export const TELEGRAM_RESUME_GAP_MS = 45_000;

export type TelegramStartupStage = 'bot_init' | 'webhook_cleanup' | 'polling';

export class TelegramStartupError extends Error {
  readonly stage: TelegramStartupStage;
  constructor(stage: TelegramStartupStage, reason: string, cause?: unknown) {
    super(`Telegram startup [${stage}] ${reason}`, { cause });
    this.stage = stage;
  }
}

export interface TelegramUpdatesOptions {
  signal: AbortSignal;
  clock: Clock;
  /** How long each step of the start may take. */
  attemptLimitMs: number;
  /** Never fails. An update that is not `fresh` may have waited for the bot for up to a day. */
  handle: (update: Update, fresh: boolean) => Promise<void>;
  onAnswer: () => void;
}

export class TelegramUpdates {
  readonly #options: TelegramUpdatesOptions;
  /** The first update that has not been handled. It outlives a connection, so that nothing is handled twice. */
  #next = 0;
  /** When all updates that Telegram had were last handled. */
  #caughtUpAt = Number.NEGATIVE_INFINITY;

  constructor(options: TelegramUpdatesOptions) {
    this.#options = options;
  }

  /** Makes sure that the bot is let in and that news come this way. */
  async checkAccess(api: Api): Promise<void> {
    await this.#runTelegramStartupStep('bot_init', 'calling getMe', (signal) => api.getMe(signal));
    await this.#runTelegramStartupStep('webhook_cleanup', 'calling deleteWebhook', (signal) => api.deleteWebhook({}, signal));
  }

  /** Settles when the bot is to stop, and fails when the connection is lost. */
  async receiveUntilStopped(api: Api): Promise<void> {
    const { signal, clock } = this.#options;
    const session = new AbortController();
    const until = AbortSignal.any([signal, session.signal]);
    try {
      await Promise.race([this.#poll(api, until), waitForResumeGap(until, clock)]);
    } finally {
      session.abort();
    }
    // This confirms the last updates; else they would come again at the next start.
    if (this.#next > 0) await this.#fetchUpdates(api, 0, AbortSignal.timeout(STOP_LIMIT_MS)).catch(() => undefined);
  }

  async #poll(api: Api, signal: AbortSignal): Promise<void> {
    const { clock, handle, onAnswer } = this.#options;
    let failed = false;
    let holdS = 0; // updates that have waited come at once
    while (!signal.aborted) {
      let updates: Update[];
      const limit = AbortSignal.timeout(holdS * 1000 + ANSWER_LIMIT_MS);
      try {
        updates = await this.#fetchUpdates(api, holdS, AbortSignal.any([signal, limit]));
        onAnswer();
        failed = false;
        holdS = HOLD_S;
      } catch (error) {
        if (signal.aborted) return;
        if (failed || isFinal(error)) throw new TelegramStartupError('polling', 'failed', error);
        failed = true;
        holdS = 0;
        await pause(SECOND_TRY_MS, clock, signal);
        continue;
      }
      const answeredAt = clock.now();
      let unhandled = updates.length;
      for (const update of updates) {
        if (signal.aborted) return;
        this.#next = update.update_id + 1;
        unhandled -= 1;
        const since = clock.elapsed();
        await endsWithin(handle(update, clock.now() - this.#caughtUpAt < FRESH_MS), TURN_MS, clock);
        if (clock.elapsed() - since < SLOW_TURN_MS) continue;
        holdS = 0; // ask at once whether Telegram still answers; the unhandled updates come again
        break;
      }
      if (unhandled === 0 && updates.length < MAX_UPDATES) this.#caughtUpAt = answeredAt;
    }
  }

  #fetchUpdates = (api: Api, holdS: number, signal: AbortSignal): Promise<Update[]> =>
    api.getUpdates(
      { offset: this.#next, limit: MAX_UPDATES, timeout: holdS, allowed_updates: ['message', 'edited_message', 'callback_query'] },
      clientSignal(signal),
    );

  async #runTelegramStartupStep<T>(
    stage: TelegramStartupStage,
    what: string,
    call: (signal: ReturnType<typeof clientSignal>) => Promise<T>,
  ): Promise<T> {
    const { signal, attemptLimitMs } = this.#options;
    const limit = AbortSignal.timeout(attemptLimitMs);
    try {
      return await call(clientSignal(AbortSignal.any([signal, limit])));
    } catch (error) {
      if (limit.aborted) throw new TelegramStartupError(stage, `timed out after ${attemptLimitMs}ms while ${what}`);
      throw new TelegramStartupError(stage, 'failed', error);
    }
  }
}

/** A token that is refused, or another program that asks for the news of the same bot. */
const isFinal = (error: unknown): boolean => [401, 404, 409].includes(telegramRefusal(error)?.code ?? 0);

/** A machine that slept has lost its connections without knowing it. Settles only by failing or when the signal comes. */
async function waitForResumeGap(signal: AbortSignal, clock: Clock): Promise<void> {
  while (!signal.aborted) {
    const due = clock.now() + TELEGRAM_RESUME_CHECK_INTERVAL_MS;
    await pause(TELEGRAM_RESUME_CHECK_INTERVAL_MS, clock, signal);
    if (!signal.aborted && clock.now() - due >= TELEGRAM_RESUME_GAP_MS) {
      throw new Error('Host resumed after sleep; reconnecting Telegram polling');
    }
  }
}
