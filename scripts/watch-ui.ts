// Makes the browser interface anew after every change, for a system that runs beside it: load the page again to see it.
import { watch } from 'node:fs/promises';
import { resolve } from 'node:path';
import { buildInterface } from '@corvask/supervisor/interface-build.ts';

const root = resolve(import.meta.dirname, '..');
const changes = watch(resolve(root, 'ui'), { recursive: true });
await buildInterface(root);
console.log('Watching ui ...');
for await (const { filename } of changes) {
  if (filename === null || filename.startsWith('dist')) continue;
  await buildInterface(root);
  console.log(`${filename} is in.`);
}
