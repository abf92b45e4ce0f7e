import { isAscii } from "node:buffer";
import { findApp } from "../app-records.ts";

/** For a model: a script of its own would else look in vain for the first heading. */
export const csvMarkNote =
  "It begins with a byte-order mark, for Excel: in Python, open it as utf-8-sig.";

/**
 * Excel shows "KÃ¤se" in a CSV file that has no byte-order mark, as it takes that for one in its country's old
 * encoding. So among documents a new one gets the mark. In an app, code would read it as a part of the first
 * heading.
 */
export function withCsvMark(
  appId: number,
  { path, content, before }: { path: string; content: string; before: Uint8Array | string },
): string {
  const hasPlain = (text: Uint8Array | string) => isAscii(Buffer.from(text));
  const needsMark = /\.csv$/i.test(path) && hasPlain(before) && !hasPlain(content);
  return needsMark && findApp(appId)?.type === "chat"
    ? content.replace(/^\uFEFF?/, "\uFEFF")
    : content;
}
