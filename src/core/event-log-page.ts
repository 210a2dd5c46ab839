/** What every paged read takes and gives: page 1 holds the newest entries, a page past the last holds none. */
export interface PageRequest {
  page?: number | undefined;
  pageSize?: number | undefined;
}

export interface Page<T> {
  entries: T[];
  total: number;
  page: number;
  pageSize: number;
  totalPages: number;
}

/** The newest `size` items of a stream, oldest first. */
export class Newest<T> {
  readonly size: number;
  #items: T[] = [];

  constructor(size: number) {
    this.size = size;
  }

  add(item: T): void {
    this.#items.push(item);
    if (this.#items.length >= this.size * 2) this.#items = this.list();
  }

  list(): T[] {
    return this.#items.slice(-this.size);
  }

  clear(): void {
    this.#items = [];
  }
}

export const pageRequest = ({ page = 1, pageSize = 100 }: PageRequest) => ({ page: Math.max(1, page), pageSize: Math.max(1, pageSize) });

/** Cuts a page out of the newest items of a list that has `total` in all; `newest` must reach back to the page's end. */
export function pageOf<T>(newest: readonly T[], total: number, request: PageRequest): Page<T> {
  const { page, pageSize } = pageRequest(request);
  const end = Math.max(0, newest.length - (page - 1) * pageSize);
  const entries = newest.slice(Math.max(0, newest.length - page * pageSize), end).toReversed();
  return { entries, total, page, pageSize, totalPages: Math.max(1, Math.ceil(total / pageSize)) };
}

/** Pages a stream while holding no more of it than the page reaches back. */
export async function pageOfStream<T>(items: AsyncIterable<T>, request: PageRequest): Promise<Page<T>> {
  const { page, pageSize } = pageRequest(request);
  const newest = new Newest<T>(page * pageSize);
  let total = 0;
  for await (const item of items) {
    total += 1;
    newest.add(item);
  }
  return pageOf(newest.list(), total, request);
}
