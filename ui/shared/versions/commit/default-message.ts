import type { UncommittedFile } from "#bridge/contracts/git.ts";

const verbs = { added: "add", modified: "update", deleted: "remove", renamed: "rename" };

export const countFiles = (count: number): string => `${count} ${count === 1 ? "file" : "files"}`;

/** Such as "Add 3 files, remove 1 file". */
export function defaultCommitMessage(files: readonly UncommittedFile[]): string {
  const text = Object.entries(verbs)
    .flatMap(([status, verb]) => {
      const count = files.filter((file) => file.status === status).length;
      return count === 0 ? [] : `${verb} ${countFiles(count)}`;
    })
    .join(", ");
  return text.charAt(0).toUpperCase() + text.slice(1);
}
