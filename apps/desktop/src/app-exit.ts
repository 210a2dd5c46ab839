/** Ends the shell. The toolkit's own way out can leave the process running after its last window; then it is ended all the same. */
export function exitDesktopProcess(
  exitCode: number,
  {
    appExit,
    processExit,
    schedule = (task, ms) => void setTimeout(task, ms).unref(),
    fallbackMs = 1000,
  }: {
    appExit: (code: number) => void;
    processExit: (code: number) => void;
    schedule?: (task: () => void, ms: number) => void;
    fallbackMs?: number;
  },
): void {
  schedule(() => processExit(exitCode), fallbackMs);
  appExit(exitCode);
}
