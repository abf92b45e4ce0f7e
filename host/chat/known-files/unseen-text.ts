import { join, relative } from "node:path";
import { findTextForPrompt } from "#host/apps/files/bounded-reader.ts";
import { applicationFolder } from "#host/core/project-files.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import { gitIsPathClean } from "#host/git/working-tree.ts";
import { officeKindOf } from "#host/office/documents/codec/index.ts";
import { SHOWN_INSTEAD } from "../history/outdated-texts.ts";
import { findDifference, hidesSecrets, readPlainText, readShownText } from "./difference.ts";
import { readPresentTexts } from "./file-news.ts";
import type { KnownFiles } from "./known-files.ts";
import { countLines } from "./read-lines.ts";

/** In characters, of a text that costs less than the question whether it may go. */
const shortLength = 300;
const longestStartPage = 1500;

/** Who replaces a drawing draws it anew. */
export const isDrawing = (path: string) => /\.svg$/i.test(path);

/**
 * To be called before a model reads a file, and what it returns with the lines that the model was shown: it
 * must not replace a text of which it has read only a part. It knows none that hides secrets from it.
 */
export async function noteReading(
  known: KnownFiles,
  folder: string,
  fullPath: string,
): Promise<(first?: number, last?: number) => void> {
  // What leads out of the project is refused when it is read.
  const file = await locateEntry(folder, relative(folder, fullPath)).catch(() => null);
  if (!file) return () => {};
  const { relativePath: path } = file;
  const name = (await readPresentTexts(folder, [path])).get(path);
  // An office file is read once, by the tool.
  const text = name && (officeKindOf(path) ? "" : await readPlainText(name));
  if (!name || text === undefined || hidesSecrets(path, text)) return () => {};
  const total = countLines(text);
  return (first = 1, last = total) =>
    known.show(path, { text: name, lines: [[first, Math.min(last, total)]], total });
}

/**
 * Says why a model must not replace a file by what it has written: it may have forgotten, or never
 * heard, what others have changed. One that it has never seen may be replaced if a commit holds it, and it
 * is very short or as every new app has it.
 * Without a text it wants to change places by their numbers, which may be others by now. Undefined when
 * nothing would be lost.
 */
export async function describeUnseenText(
  known: KnownFiles,
  folder: string,
  { path, written }: { path: string; written?: string },
): Promise<string | undefined> {
  const present = (await readPresentTexts(folder, [path])).get(path);
  const seen = known.seenTextOf(path);
  if (present === undefined || present === seen) return undefined;
  // The user may have moved or copied it. If it has seen another text here, the likeness to a file beside says nothing.
  if (seen === undefined && known.hasSeen(present)) return undefined;
  const difference = await findDifference(path, seen ?? null, present);
  if (difference === "") return undefined;
  const text = (await readShownText(path, present)) ?? "";
  const file = { path: folder, filepath: path };
  const isReplaceable = async () =>
    isDrawing(path) || text.length <= shortLength || (await isBeginning(path, text));
  if (written !== undefined && seen === undefined && (await isReplaceable()))
    if (await gitIsPathClean(file).catch(() => false)) return undefined;

  if (hidesSecrets(path, text))
    return `${path} has values that you cannot see, so nothing was written. Change or add single lines with search_replace.`;
  const unread = known.unreadLinesOf(path, present).map(([first, last]) => `${first} to ${last}`);
  if (unread.length > 0)
    return `${path} has lines that you have not seen, so nothing was written. Read these first, or change single places with search_replace: ${unread.join(", ")}.`;
  const reason =
    seen === undefined ? "has a text that you have not seen" : "has changed since you last saw it";
  const refusal = `${path} ${reason}, so nothing was written.`;
  if (written !== undefined && difference && respectsChanges(written, difference, text))
    return undefined;
  // Some models read and write a file, or write it twice, within one answer.
  if (known.isOnlyShown(path))
    return `Nothing was written: an earlier call has just shown you what ${path} has. Keep what is still needed.`;
  if (difference === null) return `${refusal} Read all of it first, and keep what is still needed.`;
  // A model need not read it, which small ones forget.
  const total = countLines(text);
  known.show(path, { text: present, lines: [[1, total]], total });
  return seen === undefined
    ? `${refusal} ${SHOWN_INSTEAD}${text}`
    : `${refusal} Keep what others have changed, unless the user asks for something else:\n${difference}`;
}

/**
 * Such as the first page, which most first answers replace. An "App.tsx" from memory would lack what shows
 * the app's messages, and nobody would see that something was saved.
 */
const isBeginning = async (path: string, text: string) =>
  path !== "src/App.tsx" && (await isFromScaffold(path, text));

const isFromScaffold = async (path: string, text: string) =>
  text.length <= longestStartPage &&
  (await findTextForPrompt(join(applicationFolder, "scaffold"), path))?.trim() === text.trim();

/** Whether all of these files are as every new app has them. */
export async function isAsCreated(folder: string, paths: string[]): Promise<boolean> {
  const texts = await Promise.all(paths.map((path) => findTextForPrompt(folder, path)));
  const same = await Promise.all(
    paths.map((path, index) => isFromScaffold(path, texts[index] ?? "")),
  );
  return same.every(Boolean);
}

/** Whether a text has the lines that others have added, and none of those that they have removed. */
export function respectsChanges(written: string, difference: string, present: string): boolean {
  const [own, others] = [written, present].map(
    (text) => new Set(text.split("\n").map((line) => line.trim())),
  ) as [Set<string>, Set<string>];
  const changes = difference.split("\n");
  const linesWith = (sign: string) =>
    changes.flatMap((line) => (line.startsWith(sign) ? line.slice(1).trim() : []));
  const added = linesWith("+");
  const addedWords = added.map(wordsOf);
  // A model may make a title larger that the user has written.
  const edited = [...own].filter((line) => !others.has(line)).map(wordsOf);
  const hasKept = (line: string) => own.has(line) || isWithin(line, edited);
  return (
    added.every(hasKept) &&
    linesWith("-").every((line) => others.has(line) || !hasKept(line) || isWithin(line, addedWords))
  );
}

const wordsOf = (line: string): string[] => line.match(/[\p{L}\p{N}]+|\S/gu) ?? [];

/** Whether one of the lines has all words of another, in their order. */
function isWithin(line: string, lines: readonly string[][]): boolean {
  const words = wordsOf(line);
  return lines.some((others) => {
    let at = -1;
    return words.every((word) => (at = others.indexOf(word, at + 1)) >= 0);
  });
}
