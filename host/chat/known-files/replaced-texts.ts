import { toPlainText } from "#bridge/shared/line-ends.ts";
import { mergeTexts } from "#bridge/shared/merge-texts.ts";
import { keepBytes } from "#host/apps/changes/contents.ts";
import type { FileNews } from "#host/core/database/index.ts";
import { type CodebaseFile, OMITTED_CONTENT_MARKER } from "../codebase/extract-codebase.ts";
import { parseFileChanges } from "../response-tags/parsers.ts";
import { updateMessage } from "../records/update-message.ts";
import { readPlainText } from "./difference.ts";

/**
 * Keeps with an answer which texts its tags replace, as its model was shown them: it may be applied
 * much later, and the user goes on editing.
 */
export async function noteReplacedTexts(
  answer: { id: number; text: string },
  shown: readonly CodebaseFile[],
): Promise<void> {
  const written = new Set(parseFileChanges(answer.text).writes.map(({ path }) => path));
  const texts: FileNews["texts"] = {};
  for (const { path, content } of shown)
    if (written.has(path) && content !== OMITTED_CONTENT_MARKER)
      texts[path] = await keepBytes(Buffer.from(content));
  if (Object.keys(texts).length > 0) updateMessage(answer.id, { knownFiles: { texts } });
}

/**
 * What a model wants to write, with what others have changed since it was shown the file; null when both
 * have changed the same place.
 */
export async function withLaterChanges(
  written: string,
  { shown, present }: { shown: string; present: string },
): Promise<string | null> {
  const [before, now] = await Promise.all([shown, present].map(readPlainText));
  if (before === now) return written;
  if (before === undefined || now === undefined) return null;
  const text = toPlainText(written).replace(/[^\n]$/, "$&\n");
  return mergeTexts(before, now, text);
}

/**
 * Makes an edit that has turned one kept text into another in a third one. Returns the name of the
 * result, or null when others have changed the same place.
 */
export async function repeatEdit(
  present: string,
  before: string,
  after: string,
): Promise<string | null> {
  const written = await readPlainText(after);
  const text = written && (await withLaterChanges(written, { shown: before, present }));
  return text ? keepBytes(Buffer.from(text)) : null;
}
