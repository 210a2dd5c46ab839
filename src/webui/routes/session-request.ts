// How the Session routes read their requests, and find the Sessions that these name.
import { filledMembers } from '@corvask/base/filled-members.ts';
import type { Context } from 'hono';
import * as z from 'zod';
import { MODEL_REASONING_EFFORTS } from '../../ai-providers/model-semantics.ts';
import { refusal } from '../../core/http-error.ts';
import type { SessionRuntimeSelection } from '../../workspaces/launch/session-runtime-binding.ts';
import type { SessionRecord } from '../../workspaces/session-record.ts';
import type { SessionRegistry } from '../../workspaces/session-registry.ts';
import type { SessionService } from './session-service.ts';

export const MAX_SEED_PROMPT = 16_000;

export const validId = (id: unknown): id is string => typeof id === 'string' && /^[A-Za-z0-9_-]+$/.test(id);

/** The ids of a path. Answers 404 to one that nothing can have. */
export function validIds<Ids extends Record<string, string>>(ids: Ids): Ids {
  if (!Object.values(ids).every(validId)) throw refusal(404, 'not_found');
  return ids;
}

export function sessionNamed({ sessionRegistry }: { sessionRegistry: Pick<SessionRegistry, 'get'> }, c: Context): SessionRecord {
  const record = sessionRegistry.get(c.req.param('id') ?? '', c.req.param('sid') ?? '');
  if (record === undefined) throw refusal(404, 'not_found');
  return record;
}

/** The row of a Session that has just been started. */
export function startedSession({ sessionRegistry }: SessionService, wsId: string, recordId: string, missing: string): SessionRecord {
  const record = sessionRegistry.get(wsId, recordId);
  if (record === undefined) throw refusal(500, 'registry_failed', missing);
  return record;
}

/** The first prompt of a Session, undefined for none. Throws the answer to one that cannot be taken. */
export function parseSeedPrompt(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  if (typeof value !== 'string') throw refusal(400, 'bad_request', 'initialPrompt must be a string');
  const prompt = value.trim();
  if (prompt.length > MAX_SEED_PROMPT) throw refusal(400, 'prompt_too_long', `max ${MAX_SEED_PROMPT} chars`);
  return prompt || undefined;
}

/** The owner's AI choice for a Session that is there already. What it leaves out is chosen anew, not kept. */
const pausedSessionRuntimeRequestSchema = z
  .strictObject({
    credentialSource: z.enum(['native', 'vault']),
    credentialSlug: z.string().trim().min(1).max(128).nullish(),
    model: z.string().trim().min(1).max(256).nullish(),
    reasoningEffort: z.enum(MODEL_REASONING_EFFORTS).nullish(),
  })
  .check(({ value: { credentialSource, credentialSlug }, issues }) => {
    const isVault = credentialSource === 'vault';
    if (isVault === Boolean(credentialSlug)) return;
    const message = isVault
      ? 'credentialSlug is required for a vault credential'
      : 'credentialSlug cannot be combined with native runtime authentication';
    issues.push({ code: 'custom', message, input: credentialSlug, path: ['credentialSlug'] });
  })
  .transform(({ credentialSlug, model, reasoningEffort }): SessionRuntimeSelection => {
    const choice = { ...(model && { model }), ...(reasoningEffort && { reasoningEffort }) };
    return credentialSlug ? { credentialSlug, ...choice } : { credentialSource: 'native', ...choice };
  });

/** Refuses an invalid choice. */
export function parseAiChoice(body: unknown): SessionRuntimeSelection {
  const { data, error } = pausedSessionRuntimeRequestSchema.safeParse(body);
  if (data !== undefined) return data;
  throw refusal(400, 'bad_request', error.issues[0]?.message ?? 'invalid Session AI configuration');
}

const text = z.string().trim().min(1).optional().catch(undefined);
const launchChoiceSchema = z.object({
  agent: text,
  credentialSource: z.literal('native').optional().catch(undefined),
  credentialSlug: text,
  model: text,
  reasoningEffort: z.enum(MODEL_REASONING_EFFORTS).optional().catch(undefined),
});

/** What a launch is to run and with which AI access. A member that does not fit counts as absent. */
export function launchChoiceOf(body: Record<string, unknown>): { agentId: string | undefined; selection: SessionRuntimeSelection } {
  const { agent, ...wish } = launchChoiceSchema.parse(body);
  return { agentId: agent, selection: filledMembers(wish) };
}
