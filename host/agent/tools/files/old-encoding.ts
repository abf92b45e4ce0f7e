import { join } from "node:path";
import { readFileLines } from "#host/apps/files/bounded-reader.ts";
import type { TextEncoding } from "#host/base/text-encoding.ts";

/** Empty for UTF-8. An edit keeps the encoding of its file. */
export const describeOldEncoding = (encoding: TextEncoding): string =>
  encoding === "utf-8"
    ? ""
    : `The file is stored in ${encoding}, not in UTF-8. Code that reads it has to decode that. If it should be in UTF-8, delete it before you write it.`;

/** As `describeOldEncoding`, for a file of which the model gets no text. */
export async function findOldEncoding(rootPath: string, path: string): Promise<string> {
  const file = { rootPath, filePath: join(rootPath, path), displayPath: path };
  const { encoding } = await readFileLines(file).catch(() => ({ encoding: "utf-8" }) as const);
  return describeOldEncoding(encoding);
}
