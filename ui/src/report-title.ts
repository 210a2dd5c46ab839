/** The first line of a report stands for it in lists. */
export const titleOf = (body: string): string =>
  body
    .trim()
    .split('\n', 1)[0]
    ?.replace(/^#+\s*/, '') || 'Report';
