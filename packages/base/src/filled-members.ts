/** The members that have a value, for records in which one without a value is absent: neither undefined, null nor an empty text. */
export const filledMembers = <T extends object>(members: T) =>
  Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined && value !== null && value !== '')) as {
    [K in keyof T]?: Exclude<T[K], undefined | null>;
  };
