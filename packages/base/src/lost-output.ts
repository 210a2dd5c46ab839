/**
 * A closed terminal, a reader that was killed or a full disk takes the messages of this process, not the process. One that also reports
 * its stray errors would otherwise report the lost report, and the next one, for ever.
 */
export function surviveLostOutput(): void {
  for (const output of [process.stdout, process.stderr]) output.on('error', () => undefined);
}
