// For tests: scripts that run as processes, each made into one file like the servers, since they start again and again.
import { resolve } from 'node:path';
import { buildPrograms } from '@corvask/supervisor/program-build.ts';

const scripts = {
  'agent-launcher': 'test/agent-launcher.ts',
  'crash-installer': 'test/crash-installer.ts',
  'crash-writer': 'test/crash-writer.ts',
  'terminal-server': 'test/terminal-server.ts',
  'foreign-worker': 'src/foreign-worker.ts',
  'mirror-worker': 'src/workspaces/terminal/mirror-worker.ts',
  'killed-lifecycle': 'test/killed-lifecycle.ts',
  'scripted-cli': 'test/scripted-cli-program.ts',
};

export const testProgram = async (name: keyof typeof scripts): Promise<string> =>
  (await buildPrograms(resolve(import.meta.dirname, '..'), scripts))(name);
