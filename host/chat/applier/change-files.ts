import { join } from "node:path";
import { nameSome } from "#bridge/shared/name-some.ts";
import { replaceFiles } from "#host/apps/changes/kept-files.ts";
import { changeRecordedFile } from "#host/apps/changes/record.ts";
import { isOtherSpelling, moveEntry } from "#host/apps/files/transfer.ts";
import { assertStaysSecret, describeHiddenValues } from "#host/base/secret-files.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { findEntry, findEntrySync } from "#host/base/safe-paths.ts";
import {
  type ChangeOptions,
  changeProjectFile,
  removeProjectEntry,
  writeProjectFile,
} from "#host/base/project-folder.ts";
import type { FileNews } from "#host/core/database/index.ts";
import { readPresentTexts } from "../known-files/file-news.ts";
import { withLaterChanges } from "../known-files/replaced-texts.ts";
import { type FileTags, placesOfCopy, readFileTags } from "../response-tags/file-tags.ts";
import * as tags from "../response-tags/parsers.ts";
import { copyIntoApp, type CopySource, readCopySource } from "./copy-file.ts";
import { prepareEdit } from "./dry-run.ts";
import type { EdgeFunctionSync } from "./edge-functions.ts";
import { createFileLocator, locateFile, locateRemovable } from "./locate.ts";
import { assertHoldsNoMission, hasMissions } from "./mission-ledgers.ts";
import { type ApplyReport, logger } from "./report.ts";
import { describeLostKind } from "./other-kinds.ts";
import { findObjection } from "./omitted-code.ts";
import { writeModelText } from "./write-text.ts";

const writesAtOnce = 32;

/** Paths in the app, with forward slashes. */
export interface FileChanges {
  written: Set<string>;
  renamed: { from: string; to: string }[];
  deleted: string[];
}

interface Context {
  appPath: string;
  /**
   * By path: the names of the texts that the model was shown of files that it replaces, and null where
   * there was none.
   */
  shownTexts: FileNews["texts"];
  report: ApplyReport;
  functions: EdgeFunctionSync;
}

/** Whether a path of an answer names this place, or one in it. */
const isInside = (path: string, place: string) => `${path}/`.startsWith(place.replace(/\/?$/, "/"));

/** Files and folders of which the file tags may leave nothing. */
export function listReplacedPaths(response: string): string[] {
  return [
    ...tags.parseDeleteTags(response),
    ...tags.parseRenameTags(response).flatMap(({ from, to }) => [from, to]),
    ...tags.parseCopyTags(response).map(({ to }) => to),
    ...[tags.parseSearchReplaceTags, tags.parseWriteTags].flatMap((parse) =>
      parse(response).map(({ path }) => path),
    ),
  ];
}

/** Carries out the file tags in their fixed order. Throws when the disk or an unsafe path stops it. */
export async function changeFiles(response: string, context: Context): Promise<FileChanges> {
  const { appPath } = context;
  const fileTags = readFileTags(appPath, response);
  const { deletions, renames, writes, edits } = fileTags;
  // Before the answer itself moves or copies a file there.
  await keepLaterFiles(fileTags, context);
  // Models also move a file by a copy and a deletion, put it in place of one that they rename, or keep the old text.
  const leaving = [...deletions, ...renames.map(({ from }) => from)];
  const isLeaving = ({ from }: tags.RenameTag) => leaving.some((path) => isInside(from, path));
  const copies: Copy[] = [];
  for (const copy of fileTags.copies) {
    const isReadNow = copy.isEditedLater || isLeaving(copy);
    const read = isReadNow && (await readCopySource(appPath, copy.from).catch(() => null));
    copies.push({ ...copy, source: read || copy.from });
  }
  // What another file replaces has to go before that can be moved there, and is written then.
  const isTarget = (path: string) => renames.some(({ to }) => to === path);
  const replaced = new Set(writes.map(({ path }) => path).filter((path) => !isTarget(path)));
  // Models also move a file out of a folder that they delete, or delete one by the new name of its folder.
  const isLeft = (path: string) =>
    renames.some(({ from }) => isInside(from, path)) &&
    !renames.some(({ to }) => isInside(to, path));
  const isMoved = (path: string) => !isTarget(path) && renames.some(({ to }) => isInside(path, to));
  const { last = [], first = [] } = Object.groupBy(deletions, (path) =>
    isLeft(path) || isMoved(path) ? "last" : "first",
  );
  const deletedFirst = await deleteFiles(first, replaced, context);
  const renamed = await renameFiles(renames, context);
  const deleted = [...deletedFirst, ...(await deleteFiles(last, replaced, context))];
  const isEdited = ({ to }: tags.RenameTag) => edits.some(({ path }) => isInside(path, to));
  // The edits of a copy are written for what its source holds before its own edits.
  const editedCopies = await copyFiles(copies.filter(isEdited), context);
  const present = edits.map((edit) => followRenames(appPath, edit, renamed));
  const made = [...renamed.map(({ to }) => to), ...editedCopies];
  const edited = await editFiles(present, writes, { ...context, made });
  const otherCopies = copies.filter((copy) => !isEdited(copy));
  const copied = await copyFiles(otherCopies, context);
  const written = await writeFiles(writes, { ...context, made: [...made, ...copied] });
  const all = [...editedCopies, ...edited, ...copied, ...written];
  return { deleted, renamed, written: new Set(all) };
}

/**
 * An answer may wait for its approval, while others make or change files that it deletes or replaces. These
 * are kept, unless the new text can be merged with theirs.
 */
async function keepLaterFiles(
  { writes, copies, deletions, renames }: FileTags,
  { appPath, shownTexts, report }: Context,
) {
  const written = new Set(writes.map(({ path }) => path));
  for (const path of written) {
    const isExpected = shownTexts[path] && tags.findFormerPath(path, renames) === path;
    if (isExpected && !findEntrySync(join(appPath, path)))
      report.add(
        "warning",
        `${path} was gone, and has been written anew`,
        "Somebody has deleted or moved it since the answer was begun, so the app may not use it.",
      );
  }
  const isNoted = (path: string) => shownTexts[path] !== undefined && !written.has(path);
  const newPaths = [...written].filter((path) => shownTexts[path] === null);
  const targets = new Set([...newPaths, ...copies.flatMap(placesOfCopy).filter(isNoted)]);
  const isCopied = (path: string) => copies.some(({ from }) => from === path);
  const leaving = deletions.filter((path) => isNoted(path) && !isCopied(path));
  const findLater = async (places: string[]) => {
    const present = await readPresentTexts(appPath, places);
    return [...present.keys()].filter((path) => present.get(path) !== shownTexts[path]).toSorted();
  };
  const replaced = (await findLater([...targets])).filter((path) => targets.has(path));
  const deleted = await findLater(leaving);
  const { warning } = await replaceFiles(appPath, ({ keepFiles }) =>
    keepFiles([...replaced, ...deleted]),
  );
  for (const path of replaced)
    report.add(
      "warning",
      `${path} had changed since the answer was begun, and was replaced`,
      warning,
    );
  if (deleted.length > 0)
    report.add(
      "warning",
      `Deleted, though changed since the answer was begun: ${nameSome(deleted)}`,
      warning,
    );
}

/** Other paths that no answer may change fail at their own step. */
export async function assertSparesMissions(response: string, appPath: string): Promise<void> {
  // An answer may write thousands of files, and few apps have a mission.
  if (!(await hasMissions(appPath))) return;
  for (const path of listReplacedPaths(response)) {
    const entry = await locateFile(appPath, path).catch(() => undefined);
    if (entry) await assertHoldsNoMission(appPath, entry);
  }
}

async function deleteFiles(
  paths: string[],
  replaced: ReadonlySet<string>,
  { appPath, functions }: Context,
): Promise<string[]> {
  const deleted: string[] = [];
  for (const path of paths) {
    const { relativePath, fullPath } = await locateRemovable(appPath, path);
    const entry = await findEntry(fullPath);
    // What the answer also writes there may have to be merged with it.
    if (entry?.isFile() && replaced.has(relativePath)) continue;
    if (entry) {
      await removeProjectEntry(appPath, relativePath);
      logger.log(`Successfully deleted file: ${fullPath}`);
      deleted.push(relativePath);
    } else {
      logger.warn(`File to delete does not exist: ${fullPath}`);
    }
    functions.removed(relativePath);
  }
  return deleted;
}

async function renameFiles(renames: tags.RenameTag[], { appPath, report, functions }: Context) {
  const renamed: FileChanges["renamed"] = [];
  for (const { from, to } of renames) {
    assertStaysSecret(from, to);
    const source = await locateRemovable(appPath, from);
    const target = await locateRemovable(appPath, to);
    const entry = await findEntry(source.fullPath);
    if (!entry) {
      report.add(
        "warning",
        `Skipped renaming ${from} to ${to}`,
        `Source file for rename does not exist: ${from}`,
      );
      continue;
    }
    const problem = entry.isFile() && describeLostKind(from, to);
    if (problem) {
      report.add("error", `Skipped renaming ${from} to ${to}`, problem);
      continue;
    }
    const isRespelled = isOtherSpelling(source.fullPath, target.fullPath);
    if (!isRespelled && (await findEntry(target.fullPath))) {
      report.add("warning", `Skipped renaming ${from} to ${to}`, `There is a file already: ${to}`);
      continue;
    }
    await moveEntry(appPath, source, target, { displayPath: to });
    logger.log(`Successfully renamed file: ${from} -> ${to}`);
    renamed.push({ from: source.relativePath, to: target.relativePath });

    const during = `as part of renaming ${from} to ${to}`;
    functions.removed(source.relativePath);
    functions.changed(target.relativePath, `Failed to deploy Supabase function: ${to} ${during}`);
  }
  return renamed;
}

/**
 * A model edits a file first and renames it then as often as the other way round. Where another one has come in its
 * place, it means that.
 */
function followRenames(appPath: string, edit: tags.FileTag, renamed: FileChanges["renamed"]) {
  const path = renamed.reduce(tags.followRename, edit.path);
  const [named, moved] = [join(appPath, edit.path), join(appPath, path)];
  return findEntrySync(named) && !isOtherSpelling(named, moved) ? edit : { ...edit, path };
}

interface WriteContext extends Context {
  /** What the answer itself has moved or copied to its place before. */
  made: string[];
}

/** What the answer has put there is no save of another program. */
const changerOf = (path: string, { made }: WriteContext) =>
  made.some((place) => isInside(path, place)) ? changeProjectFile : changeRecordedFile;

/** Writes each file once: with one half of its edits the app may fail, and lose what was typed there. */
async function editFiles(edits: tags.FileTag[], writes: tags.FileTag[], context: WriteContext) {
  const { appPath, report, functions } = context;
  const edited: string[] = [];
  for (const [path, tagsOfFile] of Map.groupBy(edits, (tag) => tag.path)) {
    await report.attempt("error", `Error applying search-replace to ${path}`, async () => {
      const written = writes.find((write) => write.path === path);
      const { relativePath } = await locateFile(appPath, path);
      const edit = async (options: ChangeOptions) => {
        const problems: string[] = [];
        let content: string | undefined;
        for (const tag of tagsOfFile) {
          const part = await prepareEdit(appPath, tag, content ?? written?.content);
          if ("problem" in part) problems.push(part.problem);
          else content = part.content;
        }
        const isWritten = content !== undefined && !written;
        const end = isWritten && (await writeProjectFile(appPath, relativePath, content!, options));
        return { problems, content, newEncoding: end ? end.newEncoding : undefined };
      };
      const { problems, content, newEncoding } = await changerOf(relativePath, context)(
        appPath,
        relativePath,
        edit,
      );
      for (const problem of problems) report.add("warning", `Skipped the edit of ${path}`, problem);
      if (content === undefined) return;
      if (written) {
        // The answer's own text is still to be written, and would replace the edit.
        written.content = content;
        return;
      }
      if (newEncoding) report.add("warning", `${path} has another encoding now`, newEncoding);
      edited.push(relativePath);
      functions.changed(
        relativePath,
        `Failed to deploy Supabase function after search-replace: ${path}`,
      );
    });
  }
  return edited;
}

interface Copy extends tags.RenameTag {
  source: string | CopySource;
}

async function copyFiles(copies: Copy[], { appPath, report, functions }: Context) {
  const copied: string[] = [];
  for (const { from, to, source } of copies) {
    await report.attempt("error", `Failed to copy ${from} to ${to}`, async () => {
      const path = await copyIntoApp(appPath, source, to);
      copied.push(path);
      functions.changed(path, `Failed to deploy Supabase function after copy: ${to}`);
    });
  }
  return copied;
}

/** Every path is checked before the first write, and a function is deployed with all its files. */
async function writeFiles(writes: tags.FileTag[], context: WriteContext) {
  const { appPath, shownTexts, functions, report } = context;
  const locate = createFileLocator(appPath);
  const located = await mapConcurrently(writes, writesAtOnce, async ({ path, content }) => ({
    ...(await locate(path)),
    content,
  }));
  // When several tags write one file, the last one counts.
  const last = [...new Map(located.map((file) => [file.fullPath, file])).values()];
  const problems = await mapConcurrently(
    last,
    writesAtOnce,
    async ({ relativePath: path, content: written }) =>
      (shownTexts[path] === "changed" ? "The model had not seen the file's text." : undefined) ??
      describeHiddenValues(path, written) ??
      (await findObjection(appPath, { path, written }))?.problem,
  );
  const files = last.filter(({ relativePath }, index) => {
    const problem = problems[index];
    if (problem) report.add("error", `Skipped writing ${relativePath}`, problem);
    return !problem;
  });
  await replaceFiles(appPath, ({ keepFiles, note }) =>
    mapConcurrently(files, writesAtOnce, async ({ relativePath, content }) => {
      const shown = shownTexts[relativePath];
      const write = async (options: ChangeOptions) => {
        const texts = shown && (await readPresentTexts(appPath, [relativePath]));
        const present = texts ? texts.get(relativePath) : undefined;
        const isChanged = shown && present && shown !== present;
        const merged = isChanged ? await withLaterChanges(content, { shown, present }) : content;
        if (merged === null) await keepFiles([relativePath]);
        const newEncoding = await writeModelText(appPath, relativePath, merged ?? content, {
          ...options,
          isTrimmed: true,
          // A power cut within half a minute would leave an empty file otherwise. Thousands would take long.
          flushNew: files.length < 100,
        });
        return { isReplaced: merged === null, newEncoding };
      };
      const change = changerOf(relativePath, context);
      const { isReplaced, newEncoding } = await change(appPath, relativePath, write);
      if (isReplaced) {
        const message = `${relativePath} had changed since the answer was begun, and was replaced`;
        report.add("warning", message, note());
      }
      if (newEncoding)
        report.add("warning", `${relativePath} has another encoding now`, newEncoding);
    }),
  );

  const written = files.map(({ relativePath }) => relativePath);
  functions.written(written);
  return written;
}
