// Every pattern here begins where a word begins and gives nothing back to a second try, so that its cost grows with the text alone.

/** Keys that show by themselves: of AI vendors, git hosts and chat bots, signed web tokens, and logins inside addresses. */
const secretForms =
  /\b(?:sk|xai|pk|rk)[-_][\w-]{12,}|\bAIza[\w-]{20,}|\bgh[a-z]_\w{20,}|\bxox[a-z]-[\w-]{10,}|\d{6,12}:[\w-]{30,}|(?<![\w-])eyJ[\w-]{8,}\.[\w-]+\.[\w-]+|(?<=:\/\/)[^/\s:@]*:[^/\s@]+(?=@)/g;

/** Up to its last line, or as far as the text goes. */
const privateKey = /-----BEGIN [A-Z ]{0,30}PRIVATE KEY-----[\w+/=\s\\]*(?:-----END [A-Z ]{0,30}PRIVATE KEY-----)?/g;

/** A name and what parts it from its value: a colon or an equals sign, or for a command line's option blanks alone. */
const namedValue = /(?<![\w-])([\w-]+)(?:\\*["']?\s{0,80}(?:=>|[:=])\s{0,80}|\s{1,8})/g;
const secretWords = new Set(['key', 'secret', 'token', 'password', 'passphrase', 'apikey', 'accesskey', 'secretkey', 'privatekey']);
const headerNames = new Set(['authorization', 'proxy-authorization', 'cookie', 'set-cookie']);

/** Takes out of a text what looks like a key, a token or a password, before the text is stored, shown or sent. */
export function redact(raw: string): string {
  const text = raw.replace(privateKey, '[REDACTED]');
  let clean = '';
  let done = 0;
  namedValue.lastIndex = 0;
  for (let match = namedValue.exec(text); match !== null; match = namedValue.exec(text)) {
    const [head, name = ''] = match;
    if (!/[:=]/.test(head) && !name.startsWith('--')) continue;
    const isHeader = headerNames.has(name.toLowerCase());
    if (!isHeader && !isSecretName(name)) continue;
    const [from, to] = (isHeader ? headerValue : plainValue)(text, namedValue.lastIndex);
    if (to <= from) continue;
    clean += `${text.slice(done, from)}[REDACTED]`;
    done = to;
    namedValue.lastIndex = to;
  }
  return (clean + text.slice(done))
    .replace(/\bBearer\s+(?!\[REDACTED)[\w.~+/=-]{8,}/gi, 'Bearer [REDACTED]')
    .replace(secretForms, '[REDACTED]');
}

/** Whether one of its words says so: "APCA-API-SECRET-KEY" and "apiSecretKey", but not "tokenizer" or "max_tokens". */
const isSecretName = (name: string): boolean =>
  name === 'nerith_session' ||
  name
    .slice(0, 100)
    .replace(/([a-z\d])([A-Z])/g, '$1_$2')
    .toLowerCase()
    .split(/[^a-z]+/)
    .some((word) => secretWords.has(word) || /(?:token|secret|password)$/.test(word));

/** Where a value begins and ends; a quoted one without its quotes, which may be escaped as in JSON within JSON. */
function plainValue(text: string, start: number): [from: number, to: number] {
  const quote = /\\*["']/y;
  quote.lastIndex = start;
  const opening = quote.exec(text)?.[0];
  if (opening === undefined) {
    const bare = /[^\s,;&]+/y;
    bare.lastIndex = start;
    return [start, start + (bare.exec(text)?.[0].length ?? 0)];
  }
  const from = start + opening.length;
  const mark = opening.slice(-1);
  for (let to = text.indexOf(mark, from); to !== -1; to = text.indexOf(mark, to + 1)) {
    let escapes = 0;
    while (to - escapes > from && text[to - escapes - 1] === '\\') escapes += 1;
    // A quote inside the value has more backslashes than the one that opened it.
    if (escapes < opening.length) return [from, to - escapes];
  }
  return [from, text.length];
}

/**
 * The whole value of a header, which ends with its line or the quotes around it. Quotes behind an equals sign belong to it; the
 * scheme of a login stays.
 */
function headerValue(text: string, start: number): [from: number, to: number] {
  const value = /(\\*["']?(?:(?:Basic|Bearer|Bot|Digest|Token)\s{1,8})?)((?:[^\r\n"'\\]+|(?<==)\\*["'][^\r\n"'\\]*(?:\\*["'])?)*)/iy;
  value.lastIndex = start;
  const [, scheme = '', secret = ''] = value.exec(text) ?? [];
  return [start + scheme.length, start + scheme.length + secret.length];
}

/** Takes these secrets out of a text, also as they stand in an address. */
export const withoutSecrets = (text: string, secrets: readonly string[]): string =>
  secrets
    .flatMap((secret) => [secret, encodeURIComponent(secret.toWellFormed())])
    .reduce((rest, secret) => rest.replaceAll(secret, '[REDACTED]'), text);
