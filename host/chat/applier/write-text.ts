import { existsSync } from "node:fs";
import { join } from "node:path";
import { validationError } from "#bridge/shared/errors.ts";
import { keepForm } from "#bridge/shared/line-ends.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { describeHiddenValues } from "#host/base/secret-files.ts";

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
