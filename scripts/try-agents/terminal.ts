/*
 * Starts the agent's program in a pseudo-terminal with the prompt as its initial one, polls the
 * caller's `hasArrived` while it keeps the output for the error text, and ends the process tree on
 * success and failure alike.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { spawnTerminal } from '@corvask/base/spawn-child.ts';
import { terminateProcessTree } from '@corvask/base/process-tree.ts';
import { spawn } from '@lydell/node-pty';
import type { AdapterLaunchContext, CliAdapter } from '#src/workspaces/cli-adapter.ts';

/** Says Enter to whatever the program asks, as a user in a hurry does, until the prompt has arrived. */
export async function promptOnTerminal(
  adapter: CliAdapter,
  context: AdapterLaunchContext,
  prompt: string,
  hasArrived: () => boolean,
): Promise<void> {
  const [command = '', ...args] = adapter.composeCommand(['claude'], { ...context, initialPrompt: prompt });
  const terminal = spawnTerminal(() => spawn(command, args, { cwd: context.cwd, env: context.env, cols: 120, rows: 40 }));
  const screen: string[] = [];
  terminal.onData((data) => screen.push(data));
  try {
    // Enter is pressed at seconds 6, 12 and so on up to 60, ten times at most, and the loop stops
    // as soon as the prompt is there.
    for (let second = 1; second <= 60 && !hasArrived(); second += 1) {
      await delay(1000);
      if (second % 6 === 0) terminal.write('\r');
    }
    if (!hasArrived()) throw new Error(`the prompt never left the terminal: ${JSON.stringify(screen.join('').slice(-1000))}`);
  } finally {
    await terminateProcessTree(terminal.pid);
  }
}
