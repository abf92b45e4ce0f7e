/** The first line of a commit message. */
export const versionRowTitle = (message: string): string =>
  message.split("\n", 1)[0] || "Untitled commit";
