import { contextBridge, ipcRenderer } from 'electron';

const secret = { seen: 0 };
contextBridge.exposeInMainWorld('bridge', {
  platform: process.platform,
  ask: (...args: unknown[]) => ipcRenderer.invoke('ask', ...args),
  tell: (value: unknown) => ipcRenderer.send('tell', value),
  onSaid: (listener: (value: unknown) => void) => void ipcRenderer.on('said', (_event, value) => listener(value)),
  /** What a page changes in an argument or a result stays its own. */
  share: (given?: { seen: number }) => {
    if (given) given.seen = 1;
    return secret;
  },
});
