// Former versions completed an app's pnpm-workspace.yaml at each start. That is no change of the
// user's: it does not show, and it goes when another version comes. Everything else in the file is his.
import { readProjectText, removeProjectEntry } from "#host/base/project-folder.ts";
import { runGit } from "./run.ts";
import type { StatusEntry } from "./status-entries.ts";

const file = "pnpm-workspace.yaml";
const block = /^.*# velkrin-studio-default-allow-builds(=v1)? begin$[^]*?allow-builds(=v1)? end$/gm;
/** Lines that they added where they were missing. */
const ownLine =
  /^(allowBuilds:|packages:| {2}- \.|minimumReleaseAge: 1440|.*# velkrin-studio-auto-denied|)$/;

const linesOfUser = (text: string) =>
  text
    .replaceAll("\r", "")
    .replace(block, "")
    .split("\n")
    .filter((line) => !ownLine.test(line))
    .join("\n");

/** Empty for what does not exist. */
const readBlob = async (path: string, name: string) =>
  (await runGit(["cat-file", "blob", name], path)).stdout;

/** Whether the file differs from the one that git knows in nothing but what a start has written. */
async function hasOnlyOwnChange(path: string): Promise<boolean> {
  const text = await readProjectText(path, file).catch(() => null);
  if (text === null) return false;
  const known = await readBlob(path, `:${file}`);
  return known !== text && linesOfUser(known) === linesOfUser(text);
}

/** Whether a version changed nothing in the file but our own lines. */
export async function isBuildPolicyChange(
  path: string,
  change: { path: string; oldBlob: string; newBlob: string },
): Promise<boolean> {
  if (change.path !== file) return false;
  const [before, after] = [change.oldBlob, change.newBlob].map((blob) => readBlob(path, blob));
  return linesOfUser((await before)!) === linesOfUser((await after)!);
}

/** Leaves that change out of those that git has found. */
export async function withoutBuildPolicy(
  path: string,
  entries: StatusEntry[],
): Promise<StatusEntry[]> {
  const others = entries.filter((entry) => entry.path !== file);
  return others.length < entries.length && (await hasOnlyOwnChange(path)) ? others : entries;
}

/** To be called before another version comes: git would refuse for this change. */
export async function putBackBuildPolicy(path: string): Promise<void> {
  if (!(await hasOnlyOwnChange(path))) return;
  await removeProjectEntry(path, file);
  await runGit(["checkout-index", "--quiet", "--index", "--", file], path);
}
