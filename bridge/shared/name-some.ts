/** Names the first of many things, for a message. */
export const nameSome = (names: readonly string[]): string =>
  names.slice(0, 5).join(", ") + (names.length > 5 ? ", ..." : "");
