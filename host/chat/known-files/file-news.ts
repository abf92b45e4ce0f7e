import { existsSync } from "node:fs";
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { hasContent, keepEntries } from "#host/apps/changes/entries.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { largeFileLimit } from "#host/base/project-folder.ts";
import type { FileNews } from "#host/core/database/index.ts";
import { officeKindOf } from "#host/office/documents/codec/index.ts";
import { findDifference } from "./difference.ts";

/** In characters, for all differences together. */
const maxLength = 8000;
const maxNames = 50;

/** No model has seen all of a larger text. It counts as one that has changed. */
const maxTextBytes = 5 * 1024 * 1024;

/** Returns the names of the texts that the files hold now; one that is gone has none. */
export async function readPresentTexts(
  folder: string,
  paths: readonly string[],
): Promise<Map<string, string>> {
  const sizes = await mapConcurrently([...paths], 32, (path) =>
    stat(join(folder, path)).then(
      ({ size }) => size,
      () => 0,
    ),
  );
  const isLarge = (path: string, index: number) =>
    sizes[index]! > (officeKindOf(path) ? largeFileLimit : maxTextBytes);
  const small = paths.filter((path, index) => !isLarge(path, index));
  const entries = await keepEntries(folder, small, { mustKeepAll: false });
  return new Map([
    ...paths.filter(isLarge).map((path) => [path, "changed"] as const),
    ...[...entries].flatMap(([path, state]) =>
      hasContent(state) ? [[path, state.id] as const] : [],
    ),
  ]);
}

/**
 * What others have done with the files that a model knows, what has become of those that its answers had left before
 * the user undid them, and what answers have left that are gone without an undo: `left` has the texts from before
 * these. Null when there is nothing to tell.
 */
export async function findFileNews(
  folder: string,
  { known, undone, left }: Record<"known" | "undone" | "left", FileNews["texts"]>,
): Promise<FileNews | null> {
  const without = (told: object, texts: FileNews["texts"]) =>
    Object.fromEntries(Object.entries(texts).filter(([path]) => !(path in told)));
  const stillThere = await compareFiles(folder, left, stillChanged);
  const news = [
    await compareFiles(folder, without(left, known), changedByOthers),
    stillThere,
  ].flatMap((one) => one ?? []);
  const intro = existsSync(join(folder, ".data"))
    ? `${changedBack} ${storedByServer}`
    : changedBack;
  const changedSince = without(stillThere?.texts ?? {}, undone);
  const { note } = (await compareFiles(folder, changedSince, intro)) ?? {};
  const notes = [...news.map((one) => one.note), note].filter(Boolean);
  if (news.length + notes.length === 0) return null;
  return {
    texts: Object.assign({}, ...news.map(({ texts }) => texts)) as FileNews["texts"],
    onlyHeard: news.flatMap(({ onlyHeard }) => onlyHeard ?? []),
    ...(notes.length > 0 && { note: notes.join("\n\n") }),
  };
}

async function compareFiles(
  folder: string,
  known: FileNews["texts"],
  intro: string,
): Promise<FileNews | null> {
  const texts: FileNews["texts"] = {};
  const differences: string[] = [];
  const unread: string[] = [];
  const gone: string[] = [];
  let room = maxLength;
  const present = await readPresentTexts(folder, Object.keys(known));
  for (const [path, text] of Object.entries(known)) {
    const now = present.get(path) ?? null;
    if (text === "changed" || now === text) continue;
    texts[path] = now;
    if (now === null) {
      gone.push(path);
      continue;
    }
    const difference = await findDifference(path, text, now);
    if (difference === "") continue;
    if (difference !== null && difference.length <= room) {
      room -= difference.length;
      differences.push(`${path}\n${difference}`);
    } else {
      texts[path] = "changed";
      unread.push(path);
    }
  }
  if (Object.keys(texts).length === 0) return null;
  const parts = [
    ...differences,
    unread.length > 0 && `Read these again before you use them: ${listNames(unread)}`,
    gone.length > 0 && `These are gone: ${listNames(gone)}`,
  ].filter(Boolean);
  const onlyHeard = Object.keys(texts).filter((path) => !gone.includes(path));
  return parts.length > 0 ? { texts, onlyHeard, note: [intro, ...parts].join("\n\n") } : { texts };
}

const changedByOthers =
  "These files are no longer as you last saw them. Keep what others have changed, unless the user asks for something else. Edits that you made beside theirs may be listed, too.";
const stillChanged =
  "Answers of yours that are no longer in this conversation have changed these files, and what they did is still there. Do none of it twice, such as raising a price. Edits of the user may be listed, too.";
const changedBack =
  "The user has undone an answer of yours, which changed these files back. What they had entered in the app by then may still have the form that the answer gave it, so read that form, too. What it did once to them, such as raising the prices, may be undone in some lists and not in others, and its note does not tell. So before you do such a thing again, ask the user what each list shows, and give your note another name.";
/** The list of files leaves it out, and the user misses what the present code does not show. */
const storedByServer = "What the app's own server has stored is still in `.data`.";

const listNames = (paths: string[]) =>
  paths.length > maxNames
    ? `${paths.slice(0, maxNames).join(", ")} and ${paths.length - maxNames} more`
    : paths.join(", ");
