// Finds a text in office files, and tells which files can't be searched at all.
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { anyCase } from "#bridge/shared/any-case.ts";
import { escapeRegExp } from "#bridge/shared/escaping.ts";
import {
  type FoundFile,
  listSearchedFiles,
  maxFileSize,
  type Place,
} from "#host/apps/text-search.ts";
import { isGeneratedFile } from "#host/base/generated-files.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { largeFileLimit, readProjectFile } from "#host/base/project-folder.ts";
import { Semaphore } from "#host/base/semaphore.ts";
import { maskSecrets } from "#host/base/secret-files.ts";
import { isClosedDocument, officeKindOf } from "#host/office/documents/codec/index.ts";
import { OfficeReader } from "#host/office/documents/parsing/parse-office-file.ts";

/**
 * Only files of these formats are reported as too large to be searched.
 */
const textFormats = /\.(?:csv|tsv|txt|md|json|xml|sql|log)$/i;

/**
 * Each worker has a reader of its own, and `readings` admits one search at a time, so two files
 * are parsed at once at most.
 */
const threads = 2;
/** A model may ask for a hundred searches at once: the first one reads the files for all. */
const readings = new Semaphore(1);
/** In characters. A model searches the same files again in other words. */
const maxKeptLength = 20_000_000;
/** By path and time of change, the last used ones last. */
const keptTexts = new Map<string, string>();

export async function searchOfficeFiles(
  query: string,
  place: Place,
): Promise<{ hits: FoundFile[]; leftOut: string[] }> {
  const { appPath, signal } = place;
  const paths = await listSearchedFiles(place);
  // This is one iterator, not an array: both workers take their next path from it, so each file is
  // read by just one of them, and a slow file doesn't hold up the rest.
  const queue = paths.filter(officeKindOf).values();
  const hits: FoundFile[] = [];
  // The first way is the query as it was typed, and may match inside a word or number. Any other
  // way is a bare value and has to stand alone: 5 is found in "5." at the end of a sentence, but
  // not in 5.2 or 15.
  const wanted = (await waysToWrite(query)).map((way, index) => {
    const text = escapeRegExp(plain(way));
    // The 5 of "5 €" is no part of 1500.
    return new RegExp(index === 0 ? text : `(?<![\\d.,])${text}(?![.,]?\\d)`);
  });
  const closed = paths.filter(isClosedDocument);
  const work = async () => {
    const reader = new OfficeReader();
    try {
      for (const path of queue) {
        signal?.throwIfAborted();
        // A file that fails to be read doesn't end the search. The callback yields undefined,
        // which gives no lines, and the path is told among those not searched.
        const text = await readText(appPath, path, reader).catch(() => void closed.push(path));
        // Only workbooks are searched for the stored form of a number or date; other documents are
        // searched for the query as written.
        const ways = officeKindOf(path) === "xlsx" ? wanted : wanted.slice(0, 1);
        const lines = text ? findLines(text, ways) : [];
        if (lines.length > 0) hits.push({ path, lines });
      }
    } finally {
      reader.close();
    }
  };
  // Hits arrive in the order in which files are finished, so whoever shows them has to sort them.
  await readings.run(() => Promise.all(Array.from({ length: threads }, work)), signal);
  // The note on large files advises a search with `path`, which is pointless when that one file
  // was named already.
  const isNamed = paths.length === 1 && paths[0] === place.within;
  const large = isNamed ? [] : await findLarge(appPath, paths);
  const leftOut = [
    describe("Not searched, since nothing here reads their text", closed),
    describe("Not searched, since they are large. Search there with path", large),
  ];
  return { hits, leftOut: leftOut.flat() };
}

const describe = (reason: string, paths: string[]) => {
  const rest = paths.length > 20 ? ` and ${paths.length - 20} more` : "";
  return paths.length > 0 ? [`[${reason}: ${paths.slice(0, 20).join(", ")}${rest}]`] : [];
};

async function findLarge(appPath: string, paths: string[]): Promise<string[]> {
  const texts = paths.filter((path) => textFormats.test(path) && !isGeneratedFile(path));
  // A file that can't be looked up counts as 0 bytes and so isn't reported as large.
  const sizes = await mapConcurrently(texts, 32, (path) =>
    stat(join(appPath, path)).then(
      ({ size }) => size,
      () => 0,
    ),
  );
  return texts.filter((_, index) => sizes[index]! > maxFileSize);
}

async function readText(appPath: string, path: string, reader: OfficeReader): Promise<string> {
  const { size, mtimeMs } = await stat(join(appPath, path));
  // A changed file gets another key, so its old text is not used again and stays only until it is
  // pushed out.
  const key = `${size} ${mtimeMs} ${join(appPath, path)}`;
  const text = keptTexts.get(key) ?? (await readAnew(appPath, path, reader));
  // A Map keeps the order of insertion. Deleting the key first moves a text that was used again to
  // the end, so that the loop below drops the ones unused for longest.
  keptTexts.delete(key);
  keptTexts.set(key, text);
  let length = [...keptTexts.values()].reduce((sum, each) => sum + each.length, 0);
  // A single text over the limit pushes out all others and finally itself. The caller still gets
  // it, but the next search reads the file again.
  for (const [oldest, each] of keptTexts) {
    if (length <= maxKeptLength) break;
    keptTexts.delete(oldest);
    length -= each.length;
  }
  return text;
}

async function readAnew(appPath: string, path: string, reader: OfficeReader): Promise<string> {
  const kind = officeKindOf(path);
  const bytes = await readProjectFile(appPath, path, { maxBytes: largeFileLimit });
  // Secrets are masked before the text is kept, so the kept texts and the hits show the masked
  // form. Without a kind or bytes the text is empty and gives no hits.
  return kind && bytes ? maskSecrets(await reader.readText(kind, bytes), path) : "";
}

/** The user sees neither the signs of bold words nor what kind of blank stands between two. */
const plain = (text: string) =>
  anyCase(text.normalize().replaceAll("*", "").replaceAll(/\s/g, " "));

/** The text of a workbook has 2413825.47 and 2026-11-05 for 2 413 825,47 Ft and 2026. 11. 05. */
async function waysToWrite(query: string): Promise<string[]> {
  // Without a digit there is no number or date to convert, and the modules below need not be
  // loaded. Nothing is taken from the first import: it is awaited for what its loading does,
  // before the query is parsed.
  if (!/\d/.test(query)) return [query];
  await import("#host/office/documents/user-country.ts");
  const { readTypedColumns } = await import("#bridge/shared/office/typed-columns.ts");
  // The query is parsed as a table of one cell, and the default covers a result without columns.
  const [[typed] = []] = readTypedColumns([[query]]);
  if (typeof typed?.value !== "number") return [query];
  // A "y" in the format marks a date, whose value is a number too and would be searched as a bare
  // day count without this.
  if (!typed.format?.includes("y")) return [query, String(typed.value)];
  const { formatWithCode } = await import("#bridge/shared/office/formula/number-formats.ts");
  return [query, formatWithCode("yyyy-mm-dd", typed.value)];
}

const findLines = (text: string, wanted: RegExp[]) =>
  text.split("\n").flatMap((line, index) => {
    const shown = plain(line);
    // The ways are tried in order, so the query as typed decides the place even if another way
    // matches further left.
    const at = wanted.map((each) => shown.search(each)).find((place) => place >= 0);
    return at === undefined ? [] : { line: index + 1, text: line, at };
  });
