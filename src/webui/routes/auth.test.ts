import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { errorHandler } from '../../core/http-error.ts';
import { bootstrapToken } from '../../services/auth/admin-token.ts';
import { createAuthRoutes } from './auth.ts';

test('whoever tries many tokens through a trusted proxy keeps out himself alone, whatever address he names', async () => {
  await using home = await tempHome();
  await bootstrapToken({ onFirstGeneration: () => undefined }, home.root);
  const routes = createAuthRoutes({ trustedProxies: ['10.0.0.1'], sessions: {} as never, home: home.root });
  const app = routes.onError(errorHandler('web'));
  const logIn = async (forwardedFor: string) => {
    const headers = { 'x-forwarded-for': forwardedFor };
    const peer = { incoming: { socket: { remoteAddress: '10.0.0.1' } }, caller: 'stranger' };
    return (await app.request('/login', { method: 'POST', headers, body: '{"token":"wrong"}' }, peer)).status;
  };
  const [stranger, owner] = [Array.from({ length: 30 }, (_, index) => logIn(`1.1.1.${index}, 203.0.113.7`)), logIn('198.51.100.9')];
  const statuses = await Promise.all(stranger);
  expect([statuses.filter((status) => status === 401).length, statuses.filter((status) => status === 429).length]).toEqual([20, 10]);
  expect(await owner).toBe(401);
});
