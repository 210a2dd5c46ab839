const REDACTED = '<redacted>';
const secretName = /api[-_]?key|(?:^|[-_])key(?:$|[-_])|auth|credential|password|secret|token/i;

/** A command line as it may be shown: without the values of options and assignments whose names sound like secrets. */
export function redactLaunchCommand(command: readonly string[]): string[] {
  let isValue = false;
  return command.map((argument) => {
    if (isValue) {
      isValue = false;
      return REDACTED;
    }
    const end = argument.indexOf('=');
    const name = end > 0 ? argument.slice(0, end) : argument;
    if (!secretName.test(name)) return argument;
    if (end > 0) return `${name}=${REDACTED}`;
    isValue = argument.startsWith('-');
    return argument;
  });
}
