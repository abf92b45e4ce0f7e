import { basename, join } from "node:path/posix";
import { parseTagAttributes, readTagContent } from "#bridge/shared/response-tags/parser.ts";
import { nameFromAppRoot } from "#host/apps/files/from-app-root.ts";
import * as tags from "./parsers.ts";

export type FileTags = ReturnType<typeof readFileTags>;

/** What an answer does with files, which it may name from the root of the disk or with a slash for the app. */
export function readFileTags(folder: string, answer: string) {
  const nameOf = (path: string) => nameFromAppRoot(folder, path);
  const withNames = ({ from, to }: tags.RenameTag) => ({ from: nameOf(from), to: nameOf(to) });
  return {
    deletions: tags.parseDeleteTags(answer).map(nameOf),
    renames: tags.parseRenameTags(answer).map(withNames),
    copies: tags.parseCopyTags(answer).map((copy, index) => ({
      ...withNames(copy),
      isEditedLater: tags.isEditedAfterCopy(answer, index, nameOf),
    })),
    ...tags.parseFileChanges(answer, nameOf),
  };
}

/** Where the copy may come: a model also names the folder into which it does. */
export const placesOfCopy = ({ from, to }: tags.RenameTag): string[] => [
  to,
  join(to, basename(from)),
];

const fileElement = /<(velkrin-studio-(?:write|search-replace))\s([^>]*)>(.*?)<\/\1>\n*/gs;

/**
 * The answer without these changes, as `readFileTags` has read them: a whole file with all that was edited
 * in it.
 */
export function removeFileChanges(
  folder: string,
  answer: string,
  changes: readonly tags.FileTag[],
): string {
  return answer.replace(fileElement, (whole, tag: string, attributeText: string, raw: string) => {
    const attributes = parseTagAttributes(attributeText);
    const path = nameFromAppRoot(folder, tags.readPath(attributes.path));
    const content = readTagContent(tag, raw, attributes);
    const isRemoved = (change: tags.FileTag) =>
      change.path === path && (change.isWhole || change.content === content);
    return changes.some(isRemoved) ? "" : whole;
  });
}
