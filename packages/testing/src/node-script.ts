/** The text of a program that Node runs, wherever it lies: the first line of a script can name no path with a blank. */
export const nodeScript = (text: string): string => `#!/bin/sh
':' //; exec '${process.execPath}' "$0" "$@"
${text}`;
