// Runs every *.bench.ts of the repository, or those whose path holds one of the given words. Each exports a function that
// prints what it measures and throws when a limit is passed.
import { glob } from 'node:fs/promises';
import { availableParallelism, loadavg } from 'node:os';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';

const fileWords = process.argv.slice(2);
for await (const file of glob('{src,packages,services,apps,test}/**/*.bench.ts', { exclude: (name) => name === 'node_modules' })) {
  if (fileWords.length > 0 && !fileWords.some((word) => file.includes(word))) continue;
  console.log(`\n${file}`);
  try {
    const bench = (await import(pathToFileURL(resolve(file)).href)) as { default: () => Promise<void> };
    await bench.default();
  } catch (error) {
    process.exitCode = 1;
    console.error(error instanceof Error ? `FAILED: ${error.message}` : error);
    const [load = 0] = loadavg();
    console.error(
      `This computer has ${availableParallelism()} processors and a load of ${load.toFixed(1)}. Busy with other things, it passes limits of time.`,
    );
  }
}
