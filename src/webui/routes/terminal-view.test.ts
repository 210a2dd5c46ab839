/*
 * Sends a series of bodies to the terminal view route over a real session pool and checks that a
 * faulty one is refused as a whole.
 */
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { routeClient } from '#test/route-client.ts';
import { SessionPool } from '../../workspaces/terminal/session-pool.ts';
import { terminalViewRoutes } from './terminal-view.ts';

/**
 * The pool needs a launcher, but this route must not start a terminal, so a call fails the test.
 */
const launch = () => {
  throw new Error('no terminal is started');
};

test('takes how terminals are drawn, whole or not at all', async () => {
  const call = routeClient(terminalViewRoutes(new SessionPool({ launch, log: recordedLogger().logger, clock: manualClock() })));
  const colour = [0, 128, 255];
  const look = {
    foreground: colour,
    background: colour,
    cursor: colour,
    ansi: Array.from({ length: 256 }, () => colour),
    colorSchemeMode: 'light',
    cursorStyle: 'bar',
    cursorBlink: true,
    more: 'is dropped',
  };
  const refused = [400, { error: 'bad_request', message: 'invalid terminal view attributes' }];
  // The cases share one pool, so their order matters: the first valid look changes it, and the
  // same look again does not, since the differing extra field is dropped. The refused ones are 255
  // colours instead of 256, and a channel of 256.
  const cases: [body: unknown, answer: unknown][] = [
    ['no JSON', refused],
    [{ ...look, ansi: look.ansi.slice(1) }, refused],
    [{ ...look, cursor: [0, 0, 256] }, refused],
    [look, [200, { ok: true, changed: true }]],
    [{ ...look, more: 'again' }, [200, { ok: true, changed: false }]],
  ];
  for (const [body, answer] of cases) expect(await call('PUT', '/terminal-view-attributes', body)).toEqual(answer);
});
