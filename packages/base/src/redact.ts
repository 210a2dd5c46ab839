/** Keys that show by themselves: of AI vendors, git hosts and chat bots, signed web tokens, and logins inside addresses. */
const knownForms =
  /\b(?:sk|xai|pk|rk)[-_][\w-]{12,}|\bAIza[\w-]{20,}|\bgh[a-z]_\w{20,}|\bxox[a-z]-[\w-]{10,}|\d{6,12}:[\w-]{30,}|\beyJ[\w-]{8,}\.[\w-]+\.[\w-]+|(?<=:\/\/)[^/\s:@]*:[^/\s@]+(?=@)/g;

/** Takes out of a text what looks like a key, a token or a password, before the text is stored, shown or sent. */
export function redact(text: string): string {
  return text
    .replace(/\bBearer\s+[\w.~+/=-]{8,}/gi, 'Bearer [REDACTED]')
    .replace(
      /((?:api|private|sealing)[\s_-]?key|(?:access|refresh)[\s_-]?token|token|secret|password)(["']?\s*[:=]\s*)("[^"]*"|'[^']*'|[^\s,;&]+)/gi,
      (_all, name: string, separator: string, value: string) => {
        const quote = /^["']/.exec(value)?.[0] ?? '';
        return `${name}${separator}${quote}[REDACTED]${quote}`;
      },
    )
    .replace(knownForms, '[REDACTED]');
}
