import { parseMessageBlocks } from "./parser.ts";

/** What an answer says, without its reasoning and its response tags. */
export function stripModelMarkup(text: string): string {
  const prose = parseMessageBlocks(text).filter(({ kind }) => kind === "markdown");
  return prose
    .map(({ content }) => content)
    .join("")
    .trim();
}
