import type { ModelMessage } from "ai";
import { toPlainText } from "#bridge/shared/line-ends.ts";
import { mergeTexts } from "#bridge/shared/merge-texts.ts";
import { isKept, keepBytes } from "#host/apps/changes/contents.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import type { FileNews } from "#host/core/database/index.ts";
import { gitFileAtCommit } from "#host/git/history.ts";
import { type CodebaseFile, OMITTED_CONTENT_MARKER } from "../codebase/extract-codebase.ts";
import { placesOfCopy, readFileTags } from "../response-tags/file-tags.ts";
import { findFormerPath } from "../response-tags/parsers.ts";
import { updateMessage } from "../records/update-message.ts";
import { findDifference, readPlainText } from "./difference.ts";
import { readPresentTexts } from "./file-news.ts";
import type { KnownFiles } from "./known-files.ts";
import { isDrawing, respectsChanges } from "./unseen-text.ts";

interface Prompts {
  files: readonly CodebaseFile[];
  systemPrompt: string;
  messages: readonly ModelMessage[];
}

/** Without what models forget or guess: the folder of the sources, capitals, and the kind of script. */
export const plainPath = (path: string) =>
  path
    .toLowerCase()
    .replace(/^(?:@|src)\//, "")
    .replace(/\.[jt]sx?$/, "");

/** The texts of files that the prompts of a turn without tools have shown to its model. */
export class ShownTexts {
  readonly #texts: Map<string, string>;
  readonly #added = new Set<string>();
  #names: Map<string, string> | undefined;
  readonly #prompts: string;

  constructor({ files: codebase, systemPrompt, messages }: Prompts) {
    const shown = codebase.filter(({ content }) => content !== OMITTED_CONTENT_MARKER);
    this.#texts = new Map(shown.map(({ path, content }) => [path, content]));
    const texts = messages.flatMap(({ content }) =>
      typeof content === "string"
        ? content
        : content.flatMap((part) => {
            if (part.type === "text") return part.text;
            // What the model has written into a file by a tool.
            return part.type === "tool-call" ? Object.values(part.input ?? {}).map(String) : [];
          }),
    );
    this.#prompts = toPlainText([systemPrompt, ...texts].join("\n"));
  }

  /** A later request has shown the file, as the answer would leave it. */
  add(path: string): void {
    this.#added.add(path);
  }

  /** Another file that the model may mean by the path of a new one. */
  findNamesake(path: string): string | undefined {
    this.#names ??= new Map(Array.from(this.#texts.keys(), (each) => [plainPath(each), each]));
    return this.#names.get(plainPath(path));
  }

  /** Whether there is a text that the model would replace without having seen it. */
  async lacks(folder: string, path: string): Promise<boolean> {
    if (this.#texts.has(path) || this.#added.has(path) || isDrawing(path)) return false;
    const present = (await readPresentTexts(folder, [path])).get(path);
    if (present === undefined) return false;
    // The rules of the app, what the user has pasted, or what an answer has written that is still sent.
    const text = (await readPlainText(present))?.trim();
    return text === undefined || !this.#prompts.includes(text);
  }

  /**
   * Keeps with an answer which texts its tags replace or delete, as its model was shown them: it may be
   * applied much later, and the user goes on editing.
   */
  async noteReplaced(answer: { id: number; text: string }, folder: string): Promise<void> {
    const tags = readFileTags(folder, answer.text);
    // A model need not have seen what it deletes, also with a folder, or replaces by a copy.
    const places = tags.copies.flatMap(placesOfCopy);
    const presentAtPlaces = await readPresentTexts(folder, places);
    const texts: FileNews["texts"] = Object.fromEntries([
      ...[...places, ...tags.deletions].map((path) => [path, presentAtPlaces.get(path) ?? null]),
      ...(await readPresentTexts(folder, tags.deletions)),
    ]);
    const writes = tags.writes.map(({ path }) => path);
    const onlyHeard = Object.keys(texts).filter((path) => !writes.includes(path));
    const formerPaths = writes.map((path) => findFormerPath(path, tags.renames));
    const presentTexts = await readPresentTexts(folder, formerPaths);
    for (const [index, path] of writes.entries()) {
      const formerPath = formerPaths[index]!;
      const text = this.#texts.get(formerPath);
      const present = presentTexts.get(formerPath);
      if (text !== undefined) texts[path] = await keepBytes(Buffer.from(text));
      else if (present === undefined) texts[path] = null;
      else if (!isDrawing(path))
        texts[path] = (await this.lacks(folder, formerPath)) ? "changed" : present;
    }
    if (Object.keys(texts).length > 0)
      updateMessage(answer.id, { knownFiles: { texts, onlyHeard } });
  }
}

interface WaitingAnswer {
  knownFiles: FileNews | null;
  sourceCommitHash: string | null;
  content: string;
}

/**
 * The texts that the tags of an answer replace, as its model was shown them. They are cleared away after some
 * months, and there are none with answers of earlier versions. The commit from which the answer was begun has
 * them still, but for what was in no commit.
 */
export async function loadReplaced(
  { knownFiles, sourceCommitHash: commitHash, content }: WaitingAnswer,
  folder: string,
): Promise<FileNews["texts"]> {
  const texts = { ...knownFiles?.texts };
  if (!commitHash) return texts;
  const { writes, renames } = readFileTags(folder, content);
  await mapConcurrently(writes, 8, async ({ path }) => {
    const shown = texts[path];
    const isLost = knownFiles ? shown && shown !== "changed" && !isKept(shown) : !isDrawing(path);
    if (!isLost) return;
    const filePath = findFormerPath(path, renames);
    const text = await gitFileAtCommit({ path: folder, filePath, commitHash });
    if (text !== null) texts[path] = await keepBytes(Buffer.from(text));
  });
  return texts;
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
  return mergeTexts(before, now, text, { keepsBothAdditions: true });
}

/**
 * Adds to a file that a model writes what others have changed there since it last saw it, and says what that
 * is. Undefined when nothing is to be added, or when only the model can tell what was meant.
 */
export async function addUnseenChanges(
  known: KnownFiles,
  folder: string,
  { path, written }: { path: string; written: string },
): Promise<{ text: string; note: string } | undefined> {
  const present = (await readPresentTexts(folder, [path])).get(path);
  const shown = known.seenTextOf(path);
  if (!present || !shown || present === shown) return undefined;
  const difference = await findDifference(path, shown, present);
  const now = await readPlainText(present);
  if (!difference || !now || respectsChanges(written, difference, now)) return undefined;
  const text = await withLaterChanges(written, { shown, present });
  // Who writes what it last saw may want just that back.
  if (text === null || text === now) return undefined;
  const note = `It also has what others have changed since you last saw it:\n${difference}`;
  return { text, note };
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
