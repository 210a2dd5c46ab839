import { Hono } from 'hono';
import * as z from 'zod';
import { errorMessage } from '@corvask/base/error-code.ts';
import { probeByWireShape } from '../../ai-providers/credential-probe.ts';
import { readBody } from '../../core/http-error.ts';
import type { OnboardingMock } from '../onboarding-mock.ts';
import { KEY_NEEDED, storedKeyFor } from '../stored-key.ts';

const text = z.string().trim().nullish();
const testSchema = z.object({
  wireShape: text,
  baseUrl: text,
  apiKey: text,
  model: text,
  authMode: z.enum(['x-api-key', 'bearer']).nullish(),
});
type Test = z.infer<typeof testSchema>;

/** Tries a key with a model before it is saved. Whatever comes of it is an answer, not an error. */
export const createCredentialTestRoutes = ({ home, mock }: { home: string; mock: OnboardingMock | undefined }) =>
  new Hono().post('/', async (c) => {
    try {
      return c.json({ ok: true, response: await run(await readBody(c, testSchema), home, mock) });
    } catch (error) {
      return c.json({ ok: false, error: errorMessage(error) });
    }
  });

async function run({ wireShape, baseUrl, apiKey: given, model, authMode }: Test, home: string, mock?: OnboardingMock): Promise<string> {
  if (!given || !model) throw new Error('apiKey and model are required');
  const apiKey = await storedKeyFor(given, { [wireShape ?? '']: baseUrl ?? '' }, home);
  if (apiKey === undefined) throw new Error(KEY_NEEDED);
  if (mock !== undefined && wireShape === mock.wireShape && baseUrl === mock.baseUrl && model === mock.model) {
    if (apiKey !== mock.apiKey) throw new Error(`Use the onboarding test key "${mock.apiKey}".`);
    return 'Brivora onboarding mock credential is ready.';
  }
  return (await probeByWireShape(wireShape ?? '', { baseUrl, apiKey, model, authMode })).text;
}
