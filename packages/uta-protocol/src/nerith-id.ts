/** Outside an account every instrument is named "account id|native key". */
export interface NerithId {
  utaId: string;
  /** The broker's own, which may hold a "|" itself. */
  nativeKey: string;
}

export function parseNerithId(text: string): NerithId | undefined {
  const bar = text.indexOf('|');
  return bar < 1 ? undefined : { utaId: text.slice(0, bar), nativeKey: text.slice(bar + 1) };
}
