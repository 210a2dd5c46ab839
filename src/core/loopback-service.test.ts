import { once } from 'node:events';
import { connect } from 'node:net';
import { callLoopback } from '@corvask/base/loopback-client.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { loopbackService } from './loopback-service.ts';
import { StopList } from './stop-list.ts';

test('a service that ends answers the request at work, and does not wait for connections without one', async () => {
  await using home = await tempHome();
  const [stops, port] = [new StopList(), (await freePorts(1))[0]!];
  const serve = loopbackService({ name: 'service', home: home.root, project: 'own', port, stops });
  const asked = Promise.withResolvers<void>();
  const answer = Promise.withResolvers<Response>();
  await serve(
    new Hono().get('/', () => {
      asked.resolve();
      return answer.promise;
    }),
  );
  await once(connect(port, '127.0.0.1'), 'connect');
  const call = callLoopback(`http://127.0.0.1:${port}`);
  await asked.promise;
  const stopped = stops.stop(Promise.resolve(), 10 * 60_000);
  answer.resolve(new Response('"whole"'));
  expect((await call).body).toBe('whole');
  await stopped;
});
