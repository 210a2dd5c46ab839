import { app } from 'electron';

/** Nothing ends the application before its shell has stopped. */
export function delayQuitUntilStopped({ hasStopped, shutdown }: { hasStopped: () => boolean; shutdown: () => unknown }): void {
  app.on('before-quit', (event) => {
    if (hasStopped()) return; // as when an installer has taken over
    event.preventDefault();
    void shutdown();
  });
  // The installer of a Mac closes the windows first, and must then end the application itself: else the old one stays.
  app.on('window-all-closed', () => {
    if (!hasStopped()) app.quit();
  });
}

/** Ends the process. The toolkit's own exit can leave it running after the last window is closed, so it is ended by force after a while. */
export function exitDesktopProcess(exitCode: number): void {
  setTimeout(() => process.exit(exitCode), 1000).unref();
  app.exit(exitCode);
}
