import { basename, join } from "node:path/posix";
import { nameFromAppRoot } from "#host/apps/files/from-app-root.ts";
import * as tags from "./parsers.ts";

export type FileTags = ReturnType<typeof readFileTags>;

/** What an answer does with files, which it may name from the root of the disk or with a slash for the app. */
export function readFileTags(folder: string, answer: string) {
  const nameOf = (path: string) => nameFromAppRoot(folder, path);
  const withName = (tag: tags.FileTag) => ({ ...tag, path: nameOf(tag.path) });
  const withNames = ({ from, to }: tags.RenameTag) => ({ from: nameOf(from), to: nameOf(to) });
  const { writes, edits } = tags.parseFileChanges(answer);
  return {
    deletions: tags.parseDeleteTags(answer).map(nameOf),
    renames: tags.parseRenameTags(answer).map(withNames),
    copies: tags.parseCopyTags(answer).map((copy, index) => ({
      ...withNames(copy),
      isEditedLater: tags.isEditedAfterCopy(answer, index),
    })),
    writes: writes.map(withName),
    edits: edits.map(withName),
  };
}

/** Where the copy may come: a model also names the folder into which it does. */
export const placesOfCopy = ({ from, to }: tags.RenameTag): string[] => [
  to,
  join(to, basename(from)),
];
