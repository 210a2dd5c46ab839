import { expect, test } from 'vitest';
import { useToolkit } from '#test/desktop/toolkit.ts';
import { registerBrivoraIpc } from './ipc.ts';

test('a page changes the data home with what fits alone, and learns which ports are in use now', async () => {
  using toolkit = useToolkit();
  const changes: unknown[] = [];
  const recordChange = (value: unknown) => Promise.resolve(changes.push(value) as never);
  let ports: { mcpPort?: number; utaPort: number } = { utaPort: 1 };
  registerBrivoraIpc({
    mode: 'desktop-dev',
    userDataHome: '/home',
    appHome: '/app',
    launcherRoot: '/home/workspaces',
    ports: () => ports,
    env: {},
    getNerithProcess: () => undefined,
    dataHome: {
      getStatus: () => recordChange('status'),
      chooseAndRestart: () => recordChange('choose'),
      useRecentAndRestart: recordChange,
      setAskOnStartup: recordChange,
      openCurrent: () => recordChange('open'),
    },
  });
  const window = toolkit.open('app://brivora/');
  const use = (path: unknown) => toolkit.invoke(window, 'brivora:data-home:use-recent-and-restart', path);
  for (const path of ['', 5, undefined, 'x'.repeat(4097)]) await expect(use(path)).rejects.toThrow('invalid data-home path');
  const ask = (wanted: unknown) => toolkit.invoke(window, 'brivora:data-home:set-ask-on-startup', wanted);
  for (const wanted of ['false', 0, undefined]) await expect(ask(wanted)).rejects.toThrow('invalid ask-on-startup value');
  await use('/other');
  await ask(false);
  expect(changes).toEqual(['/other', false]);

  const info = () => toolkit.invoke(window, 'brivora:runtime:info');
  expect(await info()).toMatchObject({
    transport: 'desktop-ipc',
    ports: { web: null, mcp: null, uta: 1 },
    nerithProject: { home: '/home' },
  });
  ports = { mcpPort: 3, utaPort: 2 };
  expect(await info()).toMatchObject({ ports: { mcp: 3, uta: 2 } });
});
