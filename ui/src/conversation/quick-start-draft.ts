// What the owner wants done and has not started yet. It stays when he looks at another page meanwhile.
let typed = '';

export const draft = (): string => typed;

/** Also for pages that offer words for an agent: they stand in Chat when it opens. */
export function keepDraft(text: string): void {
  typed = text;
}
