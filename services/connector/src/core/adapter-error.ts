// Errors of the platforms' clients quote what they sent, addresses with the bot's token in them too. Nothing shows, logs or
// stores such an error but as the text made here.
import type { ConnectorAdapterConfig } from '@corvask/connector-protocol/connector-config.ts';
import type { ConnectorDefinition } from '@corvask/connector-protocol/connector-definition.ts';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { isDiskFull } from '@corvask/base/disk-reserve.ts';
import { plainInChat } from '@corvask/base/plain-words.ts';
import { causeOf, CAPTIVE_PORTAL } from '@corvask/base/never-sent.ts';
import { redact, withoutSecrets } from '@corvask/base/redact.ts';

/** There is no chat to write into: the bot is not connected, or no owner is linked. No fault of the platform's. */
export class NoChat extends Error {}

/** The platform has answered, and said no. */
export class PlatformRefusal extends Error {
  /** Set when it was for coming too fast: for how long the platform wants no more. */
  readonly waitMs: number | undefined;
  constructor(message: string, waitMs?: number) {
    super(message);
    this.waitMs = waitMs;
  }
}

/** The code of a report that has arrived without one of its files, and says so itself. */
export const FILE_NOT_SENT = 'FILE_NOT_SENT';

export const secretsOf = ({ fields }: ConnectorDefinition, { settings }: ConnectorAdapterConfig): string[] =>
  fields
    .filter(({ kind }) => kind === 'secret')
    .map(({ key }) => settings[key])
    .filter((value): value is string => typeof value === 'string' && value.trim() !== '')
    .map((value) => value.trim());

/** What the owner reads in his chat when something has failed there. */
export const failureReply = (error: unknown, failure: string): string => (isDiskFull(error) ? plainInChat(errorMessage(error)) : failure);

/** What went wrong and up to three causes of it, without the adapter's secrets or anything else that looks like one. */
export function formatAdapterError(error: unknown, secrets: readonly string[] = []): string {
  const texts = new Set<string>();
  const visited = new Set<unknown>();
  for (let next = error; next !== undefined && next !== null && !visited.has(next) && texts.size < 4; next = causeOf(next)) {
    visited.add(next);
    // An address with several connections fails with a code and no message.
    texts.add((next instanceof Error && next.message === '' && errorCode(next)) || errorMessage(next));
  }
  return redact(withoutSecrets([...texts].join(' — ') || String(error), secrets));
}

/** Platforms answer in JSON. In a hotel or a company a page may come in its place, and then nothing has reached the platform. */
export function refuseCaptivePortal(isOk: boolean, contentType: unknown): void {
  if (!isOk || !/^text\/html\b/i.test(String(contentType))) return;
  const message = 'The network answered with a page of its own, as where one has to log in first';
  throw Object.assign(new Error(message), { code: CAPTIVE_PORTAL });
}
