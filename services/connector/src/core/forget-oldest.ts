export function forgetOldest(remembered: Map<string, unknown> | Set<string>, most: number): void {
  for (const key of remembered.keys()) {
    if (remembered.size <= most) return;
    remembered.delete(key);
  }
}
