const start = "morvint-changed-";

/** The name of a frame tells its page when the app was last changed: a message would come after the page's first code. */
export const frameNameOf = (changedAt: number): string => start + changedAt;

export const changeInFrameName = (name: string): number =>
  name.startsWith(start) ? Number.parseInt(name.slice(start.length)) : 0;
