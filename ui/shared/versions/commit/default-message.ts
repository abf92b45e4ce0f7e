/*
 * Builds the suggested commit message by counting the files of each status, in the order of
 * `verbs`, and leaving out statuses without files.
 */
import type { UncommittedFile } from "#bridge/contracts/git.ts";
import { countOf } from "#bridge/shared/count-of.ts";

const verbs = { added: "add", modified: "update", deleted: "remove", renamed: "rename" };

/** Such as "Add 3 files, remove 1 file". */
export function defaultCommitMessage(files: readonly UncommittedFile[]): string {
  const text = Object.entries(verbs)
    .flatMap(([status, verb]) => {
      const count = files.filter((file) => file.status === status).length;
      return count === 0 ? [] : `${verb} ${countOf(count, "file")}`;
    })
    .join(", ");
  // Only the first letter is raised; no files give an empty message.
  return text.charAt(0).toUpperCase() + text.slice(1);
}
