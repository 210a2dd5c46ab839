import { LauncherError } from './launcher-error.ts';
import { LOCAL_MACHINE } from './machine-record.ts';
import { registerMachine, removeMachine, setMachineEnabled } from './machine-registry.ts';

const openPages = ' A page that shows it goes on doing so until it is closed.';

/** `brivora machine`, with the words that follow it. */
export async function runMachineCommand(words: readonly string[], env: NodeJS.ProcessEnv): Promise<void> {
  const [action, key = '', sshTarget = ''] = words;
  const isGiven = words.length === (action === 'add' ? 3 : 2);
  if (action === 'inspect' && key === LOCAL_MACHINE && isGiven) {
    const { inspectLocalMachine } = await import('./machine-inventory.ts');
    console.log(JSON.stringify(await inspectLocalMachine({ env }))); // another computer reads all of the output as one document
  } else if (action === 'add' && isGiven) {
    const { displayName } = await registerMachine({ key, sshTarget }, { env });
    console.log(`${displayName} is registered as ${key}.`);
  } else if ((action === 'enable' || action === 'disable') && isGiven) {
    const { displayName } = await setMachineEnabled(key, action === 'enable', { env });
    console.log(`${displayName} is ${action}d.${action === 'disable' ? openPages : ''}`);
  } else if (action === 'remove' && isGiven) {
    await removeMachine(key, { env });
    console.log(`Machine "${key}" is removed.${openPages}`);
  } else {
    throw new LauncherError(
      'EUSAGE',
      'Usage: brivora machine inspect local --json | add KEY SSH-TARGET | enable KEY | disable KEY | remove KEY',
    );
  }
}
