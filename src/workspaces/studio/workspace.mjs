import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { readForecasts } from './forecasts.mjs';
import { readStrategies } from './strategies.mjs';

/** All that the Studio shows: what this workspace was made for, and nothing that it wasn't. */
export async function readWorkspace(workspace) {
  const has = (name) =>
    stat(join(workspace, name)).then(
      (stats) => stats.isDirectory(),
      () => false,
    );
  return {
    ...((await has('strategies')) && { strategies: await readStrategies(workspace) }),
    ...((await has('forecasts')) && { forecasts: await readForecasts(workspace) }),
  };
}
