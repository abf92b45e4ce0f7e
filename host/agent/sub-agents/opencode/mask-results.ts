import { listEveryFile } from "#host/apps/files/list-files.ts";
import { mapTexts } from "#host/base/map-texts.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { isSecretPath, maskSecrets } from "#host/base/secret-files.ts";

/** Masks the texts of a record, at any depth. */
type ResultMask = <T>(record: T) => T;

/**
 * The runtime's own tools show files as they are, and its permissions see what a search looks for, not
 * where. So the lines of the files that hold secrets are masked in what the tools return. The mask
 * knows the files as they are when it is asked for.
 */
export async function findSecretsToMask(folder: string): Promise<() => Promise<ResultMask>> {
  const secretFiles = [...(await listEveryFile(folder)), ".git/config"].filter(isSecretPath);
  return async () => {
    const shown = new Map<string, string>();
    for (const path of secretFiles) {
      const text = (await readProjectText(folder, path).catch(() => null)) ?? "";
      const maskedLines = linesOf(maskSecrets(text, path));
      for (const [index, line] of linesOf(text).entries())
        if (line !== maskedLines[index]) shown.set(line, maskedLines[index] ?? "");
    }
    const longestFirst = [...shown.keys()].toSorted((a, b) => b.length - a.length);
    const maskLine = (line: string) => {
      for (const secret of longestFirst) {
        const start = findStart(line.trimEnd(), secret);
        // A number or a path may stand before it.
        if (start >= 0 && !/\w/.test(line[start - 1] ?? ""))
          return line.slice(0, start) + shown.get(secret);
      }
      return line;
    };
    const maskText = (text: string) => maskSecrets(text.split("\n").map(maskLine).join("\n"));
    return (record) => mapTexts(record, maskText);
  };
}

const linesOf = (text: string) => text.split("\n").map((line) => line.trim());

/** Tools cut the lines that are longer. */
const wholeLength = 100;

/** Where a line of a file stands in a line of a tool's result; -1 if it doesn't. */
const findStart = (text: string, line: string) =>
  line.length > wholeLength
    ? text.indexOf(line.slice(0, wholeLength))
    : text.endsWith(line)
      ? text.length - line.length
      : -1;
