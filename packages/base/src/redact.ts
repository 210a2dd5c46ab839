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
    .replace(/\b(?:sk|xai|pk|rk)-[\w-]{12,}|\bAIza[\w-]{20,}/g, '[REDACTED]');
}
