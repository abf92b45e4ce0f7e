import { existsSync } from "node:fs";
import { join } from "node:path";
import { validationError } from "#bridge/shared/errors.ts";
import { keepForm } from "#bridge/shared/line-ends.ts";
import { readContent } from "#host/apps/changes/contents.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { findEntrySync } from "#host/base/safe-paths.ts";
import { describeHiddenValues } from "#host/base/secret-files.ts";
import { decodeText } from "#host/base/text-encoding.ts";
import type { KnownFiles } from "../known-files/known-files.ts";

type Options = Parameters<typeof writeProjectFile>[3] & {
  /** The text has lost its last line end, with which any other editor ends a file. */
  isTrimmed?: boolean;
};

/**
 * Writes what a model gives as the whole text of a file. One that it replaces keeps its form. Throws
 * where the text has the marks of hidden values, which would replace these. Returns what the model or
 * the user should know of the file's new encoding.
 */
export async function writeModelText(
  folder: string,
  path: string,
  text: string,
  { isTrimmed = false, ...options }: Options = {},
): Promise<string | undefined> {
  const problem = describeHiddenValues(path, text);
  if (problem) throw validationError(problem);
  const isNew = !existsSync(join(folder, path));
  const original = isNew ? null : await readProjectText(folder, path).catch(() => null);
  const content = original ? keepForm(text, original) : isTrimmed && text ? `${text}\n` : text;
  return (await writeProjectFile(folder, path, content, options)).newEncoding;
}

/**
 * A model that cannot edit a file may delete it, to write it anew from memory. That replaces the file, and must
 * lose no more of it than any other text that does.
 */
export async function putBackDeleted(
  known: KnownFiles,
  folder: string,
  path: string,
): Promise<boolean> {
  if (findEntrySync(join(folder, path))) return false;
  const deleted = known.takeDeleted(path);
  const bytes = deleted && (await readContent(deleted));
  // In UTF-8, since it may have been deleted only for its old encoding.
  const text = bytes && decodeText(bytes)?.text;
  if (!text) return false;
  await writeProjectFile(folder, path, text);
  return true;
}
