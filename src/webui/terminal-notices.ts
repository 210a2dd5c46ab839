// What the owner has to read in the terminal in which he starts the system. The launcher knows it by its frame, and keeps it out of the log.
const rule = '═'.repeat(63);

/** What the owner sees of a new admin token, once. */
export function firstTokenNotice(token: string, home: string): string {
  const lines = [
    '',
    rule,
    "  First-run admin token (save this — won't be shown again):",
    '',
    `      ${token}`,
    '',
    '  To rotate: delete data/config/auth.json and restart.',
    rule,
    `  Data home: ${home}`,
    '',
  ];
  return `${lines.join('\n')}\n`;
}

/** Tells the owner that his settings file lets agents trade without asking, which he has not allowed on his page. */
export function tradingPermissionNotice(since: Date): string {
  const lines = [
    rule,
    `  Agents may send orders without asking you, since ${since.toLocaleString('en-GB', { dateStyle: 'medium', timeStyle: 'short' })}.`,
    '  Your settings file says so, but you have not said so on your page.',
    '  Until you decide there, each order waits for you.',
    rule,
  ];
  return `${lines.join('\n')}\n`;
}
