import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { preconditionError } from "#bridge/shared/errors.ts";
import { nameSome } from "#bridge/shared/name-some.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { readProjectFile } from "#host/base/project-folder.ts";
import { gitConflictedFiles, isMergeOrRebaseInProgress } from "./merges.ts";
import { readGit, runGit } from "./run.ts";
import { listOutdatedSubmodules } from "./submodules.ts";
import { gitReadIndexEntries, gitRestoreIndexEntries } from "./working-tree.ts";

const ourStage = 2;
const theirStage = 3;

const failure = "Failed to read a conflict";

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
  if (!status?.isFile()) return null;
  const readText = async () => String(await readProjectFile(path, filepath));
  // Where both sides have renamed a file, each has one of its own, with markers that are in the index, too.
  if (entries.length === 1 && sides.length === 1)
    return /^(<{7,}|>{7,}) /m.test(await readText()) ? "left" : null;
  if (sides.length < 2) return null;

  const blobs = await Promise.all(sides.map(({ oid }) => runGit(["cat-file", "blob", oid], path)));
  const originals = blobs.map(({ stdout }) => stdout);
  if (originals.some((text) => text.includes("\0"))) return null;
  // A project may say that its texts can't be merged, as for lock files.
  const attribute = await readGit(["check-attr", "-z", "merge", "--", filepath], path, failure);
  if (/\0(unset|binary)\0$/.test(attribute)) return null;
  // Such as the "=======" under a heading.
  const ownLines = new Set(originals.flatMap(markerLinesOf));
  const lines = markerLinesOf(await readText());
  return lines.every((line) => ownLines.has(line)) ? "removed" : "left";
}

/**
 * Whether a conflict in which git writes no markers is decided: one side has deleted the file, or it is no
 * text. There git has left our version, or the only one that there is, and whoever wants that stages it.
 */
async function isDecided({ path, filepath }: { path: string; filepath: string }): Promise<boolean> {
  const entries = await gitReadIndexEntries({ path, filepath });
  const left = entries.find(({ stage }) => stage === ourStage || stage === theirStage);
  // Where both sides have renamed a file, git has left each of theirs.
  if (!left || entries.length === 1) return true;
  if (!(await lstat(join(path, filepath)).catch(() => null))) return true;
  if ((await listOutdatedSubmodules(path)).has(filepath)) return false;
  // Git lists the conflict itself, too. Line ends that it would change by itself are no change.
  const args = ["--literal-pathspecs", "diff", "--raw", "-z", `-${left.stage}`, "--", filepath];
  const changes = await readGit(args, path, failure);
  return /^:.* [^U]\d*$/m.test(changes.replaceAll("\0", "\n"));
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
  const undecided: string[] = [];
  for (const filepath of files) {
    const state = await gitReadConflict({ path, filepath });
    if (state === "undecided") undecided.push(filepath);
    if (state !== "markers") continue;
    throw preconditionError(
      `Cannot commit: ${filepath} still has conflict markers. Please resolve the conflict first.`,
    );
  }
  if (undecided.length === 0) return files;
  throw preconditionError(
    `Cannot commit: git could not merge ${nameSome(undecided)}. Replace or delete what is in conflict, or run "git add" to keep it as it is.`,
  );
}

/**
 * To be called after an undo, which may have brought back git's markers when their conflict was committed long
 * ago. Git learns of these conflicts again, so that no commit takes the markers for text.
 */
export async function gitReopenConflicts(path: string, files: readonly string[]): Promise<void> {
  if (isMergeOrRebaseInProgress({ path })) return;
  const marked = await mapConcurrently(files, 8, async (filepath) => {
    const bytes = await readProjectFile(path, filepath).catch(() => null);
    // Whatever its encoding, each byte is a letter here.
    const text = bytes?.toString("latin1") ?? "";
    return isMarked(text) ? [{ filepath, text }] : [];
  });
  for (const { filepath, text } of marked.flat()) {
    const [known] = await gitReadIndexEntries({ path, filepath });
    if (known?.stage !== 0) continue;
    const committed = await runGit(["cat-file", "blob", known.oid], path);
    // The project's own text, as in a lesson on git.
    if (isMarked(committed.stdout)) continue;
    const entries = await Promise.all(
      ["|", "<", "="].map(async (side, index) => {
        const stdin = Buffer.from(takeSide(text, side), "latin1");
        const args = ["hash-object", "-w", `--path=${filepath}`, "--stdin"];
        const oid = (await readGit(args, path, failure, { stdin })).trim();
        return { mode: known.mode, oid, stage: index + 1 };
      }),
    );
    await gitRestoreIndexEntries({ path, filepath, entries });
  }
}

const isMarked = (text: string) => /^<{7} /m.test(text) && /^>{7} /m.test(text);

/** A text with only those lines of its conflicts that follow the markers of this letter. */
function takeSide(text: string, side: string): string {
  let part = "";
  const lines = text.split(/(?<=\n)/).filter((line) => {
    const letter = /^([<|=>])\1{6}(?=\s)/.exec(line)?.[1];
    const isMarker = letter !== undefined && (part !== "" || letter === "<");
    if (isMarker) part = letter === ">" ? "" : letter;
    return !isMarker && (part === "" || part === side);
  });
  return lines.join("");
}

function markerLinesOf(text: string): string[] {
  return text.match(/^(?:={7}|(?:<{7}|>{7}|\|{7})(?: .*)?)$/gm) ?? [];
}
