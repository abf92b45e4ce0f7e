import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { preconditionError } from "#bridge/shared/errors.ts";
import { readProjectFile } from "#host/base/project-folder.ts";
import { gitConflictedFiles } from "./merges.ts";
import { runGit } from "./run.ts";
import { gitReadIndexEntries } from "./working-tree.ts";

const ourStage = 2;
const theirStage = 3;

/**
 * Whether a file in conflict still has git's markers. Null for a file that never had any: only
 * text that both sides have gets them, so their absence says nothing about other conflicts.
 */
export async function gitConflictMarkers({
  path,
  filepath,
}: {
  path: string;
  filepath: string;
}): Promise<"left" | "removed" | null> {
  const entries = await gitReadIndexEntries({ path, filepath });
  const sides = entries.filter(
    ({ stage, mode }) => (stage === ourStage || stage === theirStage) && mode.startsWith("100"),
  );
  const status = await lstat(join(path, filepath)).catch(() => null);
  if (sides.length < 2 || !status?.isFile()) return null;

  const blobs = await Promise.all(sides.map(({ oid }) => runGit(["cat-file", "blob", oid], path)));
  const originals = blobs.map(({ stdout }) => stdout);
  if (originals.some((text) => text.includes("\0"))) return null;
  // Such as the "=======" under a heading.
  const ownLines = new Set(originals.flatMap(markerLinesOf));
  const lines = markerLinesOf(String(await readProjectFile(path, filepath)));
  return lines.every((line) => ownLines.has(line)) ? "removed" : "left";
}

/**
 * Whether a conflict in which git writes no markers is decided: one side has deleted the file, or it is no
 * text. There git has left our version, or the only one that there is, and whoever wants that stages it.
 */
async function isDecided({ path, filepath }: { path: string; filepath: string }): Promise<boolean> {
  const entries = await gitReadIndexEntries({ path, filepath });
  const left = entries.find(({ stage }) => stage === ourStage || stage === theirStage);
  const status = await lstat(join(path, filepath)).catch(() => null);
  if (!left || !status) return status === null;
  if (!left.mode.startsWith("100") || !status.isFile()) return false;
  const hash = async (...options: string[]) =>
    (await runGit(["hash-object", ...options, "--", filepath], path)).stdout.trim();
  // Line ends that git would change by itself are no change.
  return ![await hash(), await hash("--no-filters")].includes(left.oid);
}

/** What git still knows as a conflict may be resolved: the agent and most editors never stage. */
export async function gitReadConflict(
  file: Parameters<typeof gitConflictMarkers>[0],
): Promise<"resolved" | "markers" | "undecided"> {
  const markers = await gitConflictMarkers(file);
  if (markers) return markers === "removed" ? "resolved" : "markers";
  return (await isDecided(file)) ? "resolved" : "undecided";
}

/**
 * To be called before files are staged for a commit: that tells git that they have no conflicts. Returns
 * those whose conflicts are resolved.
 */
export async function assertNoConflicts(path: string): Promise<string[]> {
  const files = await gitConflictedFiles({ path });
  for (const filepath of files) {
    const state = await gitReadConflict({ path, filepath });
    if (state === "resolved") continue;
    throw preconditionError(
      state === "markers"
        ? `Cannot commit: ${filepath} still has conflict markers. Please resolve the conflict first.`
        : `Cannot commit: ${filepath} is in conflict, and git could not merge it. Replace or delete the file, or run "git add" to keep it as it is.`,
    );
  }
  return files;
}

function markerLinesOf(text: string): string[] {
  return text.match(/^(?:={7}|(?:<{7}|>{7}|\|{7})(?: .*)?)$/gm) ?? [];
}
