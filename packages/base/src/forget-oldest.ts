/** Removes the first entries of what remembers more than `max`. */
export function forgetOldest(remembered: Map<string, unknown> | Set<string>, max: number): void {
  for (const key of remembered.keys()) {
    if (remembered.size <= max) return;
    remembered.delete(key);
  }
}
