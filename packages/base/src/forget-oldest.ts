/** Removes the first entries of what remembers more than `max`. */
export function forgetOldest(remembered: Map<string, unknown> | Set<string>, max: number): void {
  for (const key of remembered.keys()) {
    if (remembered.size <= max) return;
    remembered.delete(key);
  }
}

/** Adds an entry as the newest one, and removes the oldest when there are too many. */
export function addNewest<T>(remembered: Map<string, T>, key: string, value: T, max: number): void {
  remembered.delete(key);
  remembered.set(key, value);
  forgetOldest(remembered, max);
}
