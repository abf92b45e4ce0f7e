import { phrase } from "#ui/base/translations/translator.ts";
/** The first line of a commit message. */
export const versionRowTitle = (message: string): string =>
  message.split("\n", 1)[0] || String(phrase("chat:transcript.lastTurn.untitledCommit"));
