/** Reads things one by one. What the parts of a page ask for in the same moment is one request. */
export function joinedReader<Thing>(
  readAll: (ids: string[]) => Promise<Record<string, Thing>>,
): (id: string) => Promise<Thing | undefined> {
  let next: { ids: string[]; things: Promise<Record<string, Thing>> } | undefined;
  const begin = () => {
    const ids: string[] = [];
    const things = new Promise((resolve) => setTimeout(resolve)).then(() => {
      next = undefined;
      return readAll(ids);
    });
    return { ids, things };
  };
  return async (id) => {
    next ??= begin();
    next.ids.push(id);
    return (await next.things)[id];
  };
}
