/** What the owner sees of a new admin token, once. */
export function firstTokenNotice(token: string, home: string): string {
  const rule = '═'.repeat(63);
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
