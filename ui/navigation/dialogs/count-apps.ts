/**
 * Puts a count into words: 1 gives "1 app", 0 gives "0 apps".
 */
export const countApps = (count: number): string => `${count} app${count === 1 ? "" : "s"}`;
