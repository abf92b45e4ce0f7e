// What git ignores belongs to no version: secrets, data, packages. Git itself takes it for expendable.
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { conflictError } from "#bridge/shared/errors.ts";
import { nameSome } from "#bridge/shared/name-some.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { withTemporaryFolder } from "#host/base/temporary-folder.ts";
import { selectIgnored } from "./keep-ignored.ts";
import { runGit } from "./run.ts";
import { checkOutInto, type TreeEntry } from "./temporary-index.ts";

export const isIgnoreFile = (file: string) => /(^|\/)\.gitignore$/.test(file);
const hasRules = ({ file }: TreeEntry) => isIgnoreFile(file);

/** Whether git ignores the same files in two versions. */
export function haveSameRules(one: readonly TreeEntry[], other: readonly TreeEntry[]): boolean {
  const [a, b] = [one, other].map((entries) => JSON.stringify(entries.filter(hasRules)));
  return a === b;
}

/** Which of the files git ignores by now, and would overwrite. */
export async function findIgnoredInTheWay(path: string, files: readonly string[]) {
  const ignored = [...(await selectIgnored(path, files))];
  const isThere = await mapConcurrently(ignored, 32, (file) =>
    lstat(join(path, file)).catch(() => null),
  );
  return ignored.filter((_, index) => isThere[index]);
}

/**
 * Refuses a merge or a rebase that would replace ignored files: there git has no form that spares them.
 * `range` names what it brings.
 */
export async function assertSparesIgnored(path: string, ...range: string[]): Promise<void> {
  const options = ["--name-only", "--no-renames", "--diff-filter=d", "-z"];
  const changed = await runGit(["diff", ...options, ...range, "--"], path);
  const files = await findIgnoredInTheWay(path, changed.stdout.split("\0").filter(Boolean));
  if (files.length === 0) return;
  throw conflictError(
    `This would replace files of yours that git ignores here: ${nameSome(files)}. Rename them or move them away, and try again.`,
  );
}

/**
 * The files of `from` that `to` does not have, and which only its rules ignore. They may have been
 * there before: a commit that replaces `.gitignore` seems to have made all that was ignored until
 * then, such as data.
 */
export async function gitFindUncovered({
  path,
  from,
  to,
  files,
  others,
}: Record<"path" | "from" | "to", string> & {
  /** Those of `from`, and those of `to`. */
  files: readonly TreeEntry[];
  others: readonly TreeEntry[];
}): Promise<Set<string>> {
  const known = new Set(others.map(({ file }) => file));
  const added = files.map(({ file }) => file).filter((file) => !known.has(file));
  if (added.length === 0 || haveSameRules(files, others)) return new Set();
  const ignored = await listIgnoredBy(path, from, files.filter(hasRules), added);
  const uncovered = await listIgnoredBy(path, to, others.filter(hasRules), added);
  return new Set([...uncovered].filter((file) => !ignored.has(file)));
}

function listIgnoredBy(
  path: string,
  ref: string,
  rules: TreeEntry[],
  files: readonly string[],
): Promise<Set<string>> {
  return withTemporaryFolder("git-rules", async (folder) => {
    await checkOutInto(folder, { path, commit: ref, files: rules.map(({ file }) => file) });
    const command = [`--work-tree=${folder}`, "check-ignore", "--no-index"];
    return selectIgnored(path, files, command);
  });
}
