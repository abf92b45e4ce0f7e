import { structuredPatch } from "diff";
import { toPlainText } from "#bridge/shared/line-ends.ts";
import { quoteVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import { readContent } from "#host/apps/changes/contents.ts";
import { maskSecrets } from "#host/base/secret-files.ts";
import { decodeText } from "#host/base/text-encoding.ts";
import { officeKindOf } from "#host/office/documents/codec/index.ts";
import { readOfficeText } from "#host/office/documents/parsing/parse-office-file.ts";

const maxLength = 3000;
/** In lines. Looking for the smallest difference of two other texts would take long. */
const maxEdits = 1000;

/**
 * The lines in which two kept texts of a file differ: "" when they differ only in their line ends or the
 * like, null when that is more than a model should read, or can't be told. A text of null is an empty one.
 */
export async function findDifference(
  path: string,
  before: string | null,
  after: string | null,
): Promise<string | null> {
  const [from, to] = await Promise.all([before, after].map((name) => readShownText(path, name)));
  if (from === undefined || to === undefined) return null;
  if (from === to) return "";
  if (hidesSecrets(path, from) || hidesSecrets(path, to)) return null;
  const patch = structuredPatch("", "", from, to, "", "", { context: 2, maxEditLength: maxEdits });
  if (!patch) return null;
  const text = patch.hunks
    .map(({ newStart, lines }) => [`@@ line ${newStart}`, ...lines].join("\n"))
    .join("\n");
  return text.length <= maxLength ? quoteVelkrinTags(text) : null;
}

/** Whether a model that reads the file is not shown all of its text. */
export const hidesSecrets = (path: string, text: string): boolean =>
  maskSecrets(text, path) !== text;

/** A kept text of a file as a model reads it; undefined for what it can't read, or was cleared away. */
export async function readShownText(
  path: string,
  name: string | null,
): Promise<string | undefined> {
  const kind = officeKindOf(path);
  const bytes = kind && name !== null && (await readContent(name));
  if (!bytes) return readPlainText(name);
  return readOfficeText(kind, bytes).then(
    (text) => `${text}\n`,
    () => undefined,
  );
}

/** Undefined for what is no text, or was cleared away. */
export async function readPlainText(name: string | null): Promise<string | undefined> {
  const bytes = name === null ? Buffer.alloc(0) : await readContent(name);
  const text = bytes ? decodeText(bytes)?.text : undefined;
  if (text === undefined) return undefined;
  const plain = toPlainText(text);
  return plain === "" || plain.endsWith("\n") ? plain : `${plain}\n`;
}
