/*
 * Starts the workspace from a release's commit, keeping its history for later merges.
 */
import { bootstrap, startFromSource } from '../bootstrap-steps.mjs';

await bootstrap(startFromSource);
