/** The host keeps this many lines of a terminal, and the window shows as many. */
export const scrollbackLines = 10_000;
