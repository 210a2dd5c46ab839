/** Whether a parsed value is an object with members: neither null nor a list. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The same value, if it is such an object. */
export const asRecord = (value: unknown): Record<string, unknown> | undefined => (isRecord(value) ? value : undefined);

/** The members of a parsed value; none where it is no such object. */
export const membersOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});

/** A member of its own, by a name from outside: "constructor" is none. */
export const ownValue = <T extends object>(record: T, name: string): T[keyof T] | undefined =>
  Object.hasOwn(record, name) ? record[name as keyof T] : undefined;
