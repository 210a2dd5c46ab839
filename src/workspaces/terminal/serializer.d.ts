// The library's own types bring those of a browser into the whole project.
declare module '@xterm/addon-serialize/lib/addon-serialize.js' {
  import type { ITerminalAddon } from '@xterm/headless';

  const library: { SerializeAddon: new () => ITerminalAddon & { serialize(options: { scrollback: number }): string } };
  export default library;
}
