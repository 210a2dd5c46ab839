// Starts like a service and then writes to every store, telling each write that was acknowledged, until it is killed.
import { writeSync } from 'node:fs';
import { loadConfig } from '#src/core/config.ts';
import { crashStores } from './crash-stores.ts';
import { rootsIn } from './roots.ts';

const home = process.argv[2] ?? '';
writeSync(1, 'ready\n');
await loadConfig(rootsIn(home), {});
await Promise.all(
  Object.entries(crashStores).map(async ([name, open]) => {
    const store = await open(home);
    for (let number = (await store.last()) + 1; ; number += 1) {
      await store.write(number);
      writeSync(1, `${name} ${number}\n`);
    }
  }),
);
