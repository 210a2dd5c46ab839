// The end of the shell: once, in order, and with a word to its owner when it was not his wish.
import type { LocalSystem } from '@corvask/supervisor/local-system.ts';
import { app, dialog } from 'electron';
import { exitDesktopProcess } from './app-exit.ts';
import type { ConnectionSwitching } from './connection-switching.ts';
import type { DesktopDiagnostics } from './desktop-diagnostics.ts';

export interface Running {
  system?: LocalSystem;
  connections?: ConnectionSwitching;
}

/** `running` holds whatever the start has brought up so far. */
export function shellEnd({ running, diagnostics }: { running: Running; diagnostics: Pick<DesktopDiagnostics, 'path'> }) {
  let hasBegun = false;
  let isComplete = false;
  let wasFatalShown = false;

  async function stopChildren(): Promise<void> {
    hasBegun = true;
    try {
      await running.system?.stop();
    } finally {
      // Its ways to other machines are processes of their own.
      await running.connections?.close().catch((error: unknown) => console.error('[guardian] relay close failed:', error));
    }
  }

  async function releaseHome(): Promise<void> {
    await running.system?.release();
    isComplete = true;
  }

  /** `lastWord` comes when nothing of this shell is at work any more. */
  async function shutdown(exitCode?: number, lastWord?: () => void): Promise<void> {
    if (exitCode) process.exitCode = exitCode;
    if (hasBegun) return;
    try {
      await stopChildren();
    } finally {
      await releaseHome();
      lastWord?.();
      const code = Number(process.exitCode ?? 0);
      console.log(`[guardian] shutdown complete → exit ${code}`);
      exitDesktopProcess(code, { appExit: (status) => app.exit(status), processExit: (status) => process.exit(status) });
    }
  }

  return {
    /** From then on nothing is started any more. */
    hasBegun: () => hasBegun,
    /** Nothing is left that the end of this process would cut off. */
    isComplete: () => isComplete,
    shutdown,
    /** The two halves of it, for those who end the process themselves. Nobody else may own the home before its processes are gone. */
    stopChildren,
    releaseHome,
    /** Ends a shell that cannot go on. Only the first reason is shown: the others follow from it. */
    async fail(title: string, message: string, lastLines: readonly string[] = []): Promise<void> {
      if (!wasFatalShown) {
        wasFatalShown = true;
        const text = [message];
        if (lastLines.length > 0) text.push(`Last Nerith output:\n${lastLines.join('\n').slice(-12_000)}`);
        text.push(`Diagnostic log:\n${diagnostics.path}`);
        dialog.showErrorBox(title, text.join('\n\n'));
      }
      await shutdown(1);
    },
  };
}
