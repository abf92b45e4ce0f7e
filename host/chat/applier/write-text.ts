import { readFile } from "node:fs/promises";
import { keepForm } from "#bridge/shared/line-ends.ts";
import { decodeText } from "#host/base/text-encoding.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";

/** Writes what a model gives as the whole text of a file. One that it replaces keeps its form. */
export async function writeModelText(
  path: string,
  text: string,
  options?: Parameters<typeof writeWholeFile>[2],
): Promise<void> {
  const former = await readFile(path).catch(() => null);
  const original = former && decodeText(former)?.text;
  await writeWholeFile(path, original ? keepForm(text, original) : text, options);
}
