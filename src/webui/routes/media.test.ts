import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { createMediaRoutes } from './media.ts';

test.for([
  ['2026-01-02/chart.PNG', 'image/png'],
  ['2026-01-02/drawing.svg', 'image/svg+xml'],
  ['2026-01-02/notes', 'application/octet-stream'],
  ['2026-01-02/missing.png', null],
  ['2026-01-02/folder', null],
  ['..%2fmedia-private/secret.png', null],
  ['..%2f/auth.json', null],
  ['2026-01-02/..%2f..%2fauth.json', null],
  ['2026-01-02/%00', null],
] as const)('%s is served as %s', async ([path, type]) => {
  await using home = await tempHome({
    'media/2026-01-02/chart.PNG': 'png',
    'media/2026-01-02/drawing.svg': '<svg/>',
    'media/2026-01-02/notes': 'notes',
    'media/2026-01-02/folder/file.png': 'deeper',
    'media-private/secret.png': 'private',
    'auth.json': 'private',
  });
  const answer = await createMediaRoutes(home.path('media')).request(`/${path}`);
  expect(answer.status).toBe(type === null ? 404 : 200);
  if (type === null) return;
  expect(answer.headers.get('content-type')).toBe(type);
  expect(answer.headers.get('x-content-type-options')).toBe('nosniff');
  expect(answer.headers.get('content-security-policy')).toBe('sandbox');
});
