// Ends the shell: once, in order, and with a message to the owner when it ends because of an error.
import type { LocalSystem } from '@corvask/supervisor/local-system.ts';
import { dialog } from 'electron';
import { exitDesktopProcess } from './app-exit.ts';
import type { ConnectionSwitching } from './connection-switching.ts';
import type { DesktopDiagnostics } from './desktop-diagnostics.ts';

export interface Running {
  system?: LocalSystem;
  connections?: ConnectionSwitching;
}

/** `running` has the parts that the start has brought up so far. */
export function shellEnd({ running, diagnostics }: { running: Running; diagnostics: Pick<DesktopDiagnostics, 'path'> }) {
  let appQuitting = false;
  let isComplete = false;
  let fatalDesktopErrorShown = false;

  async function stopChildren(): Promise<void> {
    appQuitting = true;
    try {
      await running.system?.stop();
    } finally {
      // Connections to other machines are processes of their own.
      await running.connections?.close().catch((error: unknown) => console.error('[guardian] relay close failed:', error));
    }
  }

  async function releaseHome(): Promise<void> {
    await running.system?.release();
    isComplete = true;
  }

  /** `afterEnd` is called after everything that the shell started has ended. */
  async function shutdown(exitCode?: number, afterEnd?: () => void): Promise<void> {
    if (exitCode) process.exitCode = exitCode;
    if (appQuitting) return;
    try {
      await stopChildren();
    } finally {
      await releaseHome();
      afterEnd?.();
      const code = Number(process.exitCode ?? 0);
      console.log(`[guardian] shutdown complete → exit ${code}`);
      exitDesktopProcess(code);
    }
  }

  return {
    /** Whether the shutdown has begun. Nothing may be started after that. */
    hasBegun: () => appQuitting,
    /** Whether the processes have ended and the home is released, so that this process may end. */
    isComplete: () => isComplete,
    shutdown,
    /** The two halves of `shutdown`, for an update, which ends the process itself. The home is released only after its processes have ended. */
    stopChildren,
    releaseHome,
    /** Ends a shell that cannot go on. Only the first reason is shown: the others follow from it. */
    async fail(title: string, message: string, lastLines: readonly string[] = []): Promise<void> {
      if (!fatalDesktopErrorShown) {
        fatalDesktopErrorShown = true;
        const text = [message];
        if (lastLines.length > 0) text.push(`Last Nerith output:\n${lastLines.join('\n').slice(-12_000)}`);
        text.push(`Diagnostic log:\n${diagnostics.path}`);
        dialog.showErrorBox(title, text.join('\n\n'));
      }
      await shutdown(1);
    },
  };
}
