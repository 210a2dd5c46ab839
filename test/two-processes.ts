import { spawn } from 'node:child_process';
import { once } from 'node:events';

/**
 * Has two processes run the same work on each item, both at the same moment, however busy the machine is. `module` is the
 * text of a module that defines `work(item, name)`, with the name "a" in one process and "b" in the other. Gives what both logged.
 */
export async function inTwoProcesses(module: string, items: readonly string[]): Promise<string> {
  const script = `${module}
    process.on('message', (item) => work(item, process.argv[1]).then(() => process.send('done')));
    process.send('ready');`;
  let output = '';
  const processes = ['a', 'b'].map((name) => {
    const child = spawn(process.execPath, ['--input-type=module', '-e', script, name], { stdio: ['ignore', 'pipe', 'inherit', 'ipc'] });
    child.stdout?.on('data', (data) => (output += data));
    const closed = once(child, 'close');
    const failed = closed.then(() => Promise.reject(new Error(`process ${name} ended before its work was done`)));
    failed.catch(() => undefined);
    return { child, closed, answered: () => Promise.race([once(child, 'message'), failed]) };
  });
  try {
    await Promise.all(processes.map(({ answered }) => answered()));
    for (const item of items) {
      const answers = processes.map(({ answered }) => answered());
      for (const { child } of processes) child.send(item);
      await Promise.all(answers);
    }
  } finally {
    for (const { child } of processes) child.kill();
    await Promise.all(processes.map(({ closed }) => closed));
  }
  return output;
}
