/*
 * Starts a chat workspace from the template's own files, printing only a message on failure.
 */
import { bootstrap, startFromFiles } from '../bootstrap-steps.mjs';

await bootstrap(startFromFiles);
