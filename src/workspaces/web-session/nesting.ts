/** Far more than anything that means something has. */
const MAX_DEPTH = 200;

/** Cuts off what an agent has nested so deeply that it could be kept, but neither shown nor sent again. Gives the same value. */
export function cutNesting<T>(value: T, left = MAX_DEPTH): T {
  if (typeof value !== 'object') return value;
  const members = value as Record<string, unknown>;
  for (const name in members) {
    if (typeof members[name] !== 'object' || members[name] === null) continue;
    if (left === 0) members[name] = '…';
    else cutNesting(members[name], left - 1);
  }
  return value;
}
