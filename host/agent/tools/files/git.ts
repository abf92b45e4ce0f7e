/*
 * Lets agents look at a folder's git state and history and put a single file back to an earlier
 * state. The reading tools get at the folder through inFolder and fit their text to maxLength,
 * while the restore goes through changeFiles, which takes the changed paths and a result text. A
 * file's revision can be one that git knows or "before-" with the id of an answer, which is looked
 * up in the record of that answer. Showing and restoring a file both try the record first and turn
 * to git only when planReturn gives null.
 */
import { z } from "zod";
import { preconditionError } from "#bridge/shared/errors.ts";
import { readContent } from "#host/apps/changes/contents.ts";
import { isFile } from "#host/apps/changes/entries.ts";
import { readRecord } from "#host/apps/changes/record.ts";
import { carryOut, planReversal } from "#host/apps/changes/reversal.ts";
import { findTextForPrompt } from "#host/apps/files/bounded-reader.ts";
import { isStoredByServer } from "#host/apps/files/server-store.ts";
import { locateRemovable } from "#host/chat/applier/locate.ts";
import { assertHoldsNoMission } from "#host/chat/applier/mission-ledgers.ts";
import { describeUnseenText } from "#host/chat/known-files/unseen-text.ts";
import { readGitLog, showGitCommit } from "#host/git/inspection/commits.ts";
import { readGitDiff } from "#host/git/inspection/diff.ts";
import {
  restoreGitFile,
  showGitFile,
  showHistoricalText,
} from "#host/git/inspection/historical-files.ts";
import { readGitStatus } from "#host/git/inspection/status.ts";
import { gitResolveRef } from "#host/git/refs.ts";
import { gitIsPathClean } from "#host/git/working-tree.ts";
import { fitLines } from "#bridge/shared/fit-lines.ts";
import { defineTool, everyAgent, ToolFailure } from "../../tool-set/tool.ts";
import { changeFiles } from "./change-files.ts";
import { fileLengthFactor, fitFileLines } from "./file-lines.ts";
import { formatChanges } from "./format-changes.ts";
import { listPathCounts } from "./path-counts.ts";

/**
 * Bends an odd number into a usable one instead of rejecting the call: 2.7 becomes 2 and -3
 * becomes 0. A value that is not a number still fails.
 */
const count = z.number().transform((value) => Math.max(0, Math.floor(value)));

export const gitStatusTool = defineTool({
  name: "git_status",
  effect: "reads",
  needsCode: true,
  offeredTo: everyAgent,
  summary: "Show the git working tree status (changed/added/deleted files).",
  description: "List the uncommitted changes.",
  input: z.object({}),
  failure: () => "Error reading git status",
  async run(_input, { inFolder, maxLength }) {
    const status = await inFolder((path) => readGitStatus({ path }));
    const place = status.detached ? "no branch" : `branch ${status.branch}`;
    const lines = [`On ${place}, ${status.head ? `commit ${status.head}` : "without a commit"}.`];
    for (const name of ["conflicted", "staged", "unstaged", "untracked"] as const) {
      const paths = status[name];
      if (paths.length === 0) continue;
      const counts = paths.map((path) => ({ path, count: 1 }));
      // Each of the four groups may take about a quarter of the limit. With a maxLength of 8000, a
      // group whose paths come to more than 2000 characters is summed up by listPathCounts, where
      // every path counts as one.
      const isLong = paths.join("\n").length > maxLength / 4;
      lines.push(`${name}:`, isLong ? listPathCounts(counts, maxLength / 4) : paths.join("\n"));
    }
    // A single line means that no group had a path, as only the opening line is there. This test
    // has to come before the note on truncation, which would add a line of its own.
    if (lines.length === 1) lines.push("No changes.");
    if (status.truncated) lines.push("[There are more files than git lists here.]");
    return lines.join("\n");
  },
});

export const gitDiffTool = defineTool({
  name: "git_diff",
  effect: "reads",
  needsCode: true,
  offeredTo: everyAgent,
  summary: "Show the git diff of uncommitted changes.",
  description: "Show the uncommitted changes, of all files or of one.",
  input: z.object({
    file_path: z.string().optional(),
    context_lines: count.optional(),
  }),
  failure: () => "Error reading git diff",
  lengthFactor: 2,
  async run({ file_path: filePath, context_lines: contextLines }, { inFolder, maxLength }) {
    const files = await inFolder((path) => readGitDiff({ path, filePath, contextLines }));
    return formatChanges(files, maxLength, "git_diff");
  },
});

export const gitLogTool = defineTool({
  name: "git_log",
  effect: "reads",
  needsCode: true,
  offeredTo: ["main", "reader", "editor"],
  summary: "Show recent git commit history.",
  description:
    'List recent commits, of all files or of one. The user sees them as numbered versions: "version 12" is a revision, too.',
  input: z.object({
    revision: z.string().optional(),
    max_count: count.optional(),
    file_path: z.string().optional(),
  }),
  failure: () => "Error reading git log",
  async run({ revision, max_count, file_path }, { inFolder, maxLength }) {
    const { content } = await inFolder((path) =>
      readGitLog({
        path,
        revision: revision || undefined,
        maxCount: max_count,
        filePath: file_path,
      }),
    );
    // Cuts the log into whole commits. The lookahead leaves the "commit" line at the start of its
    // own piece, and it must hold nothing but a full hash of 40 to 64 digits, so an indented line
    // or a short hash in a message does not split. The lookbehind makes the match begin at the
    // first newline of a run, so that the entire run is dropped.
    const commits = content.split(/(?<!\n)\n+(?=commit [0-9a-f]{40,64}\n)/);
    // Used for the first commit that did not fit: with 12 shown, commits[12] is the thirteenth. As
    // git starts a log with the revision it is given, the next call goes on there without a gap.
    const hashOf = (commit = "") => /^commit (\w+)/.exec(commit)?.[1] ?? "";
    return fitLines(
      commits.map((commit) => `${commit}\n`),
      maxLength,
      (shown) => `[Older commits: call git_log with the revision ${hashOf(commits[shown])}.]`,
    ).trimEnd();
  },
});

export const gitShowCommitTool = defineTool({
  name: "git_show_commit",
  effect: "reads",
  needsCode: true,
  summary: "Show the details and file changes of a specific git commit.",
  description: "Show what a commit changed, in all files or in one.",
  input: z.object({
    revision: z.string(),
    file_path: z.string().optional(),
  }),
  failure: () => "Error showing commit",
  lengthFactor: 2,
  async run({ revision, file_path: filePath }, { inFolder, maxLength }) {
    const { header, files } = await inFolder((path) => showGitCommit({ path, revision, filePath }));
    // The header and the blank line after it come off the limit first. With a maxLength of 10000
    // and a header of 300 characters, formatChanges gets 9698.
    const room = maxLength - header.length - 2;
    return `${header}\n\n${formatChanges(files, room, "git_show_commit")}`;
  },
});

/** How a file gets back to what it was before an answer; null for a revision that git knows. */
async function planReturn(folder: string, revision: string, filePath: string) {
  // A revision of another form, such as HEAD~2, leaves the answer undefined. That and an answer
  // without a record both end in null, so a branch that happens to be called "before-release" can
  // still reach git.
  const [, answer] = /^before-([\w-]+)$/.exec(revision) ?? [];
  const record = answer && (await readRecord(answer));
  if (!record) return null;
  const { relativePath } = await locateRemovable(folder, filePath);
  // Narrows the plan to this one file, since an answer may have changed others that must stay as
  // they are. A plan without steps therefore differs from null: the answer is known but has
  // nothing to take back here, and callers must not go on to git with it.
  const changes = record.filter(({ path }) => path === relativePath);
  const reversal = await planReversal(folder, changes);
  if (reversal.lost.length > 0)
    throw preconditionError("What the file held before that answer is no longer kept.");
  return reversal;
}

/** No version holds what the app's server stores, so only an undo has it. */
const describeWayBack = (path: string) =>
  isStoredByServer(path)
    ? 'What the app had stored by then comes back when the user clicks "Undo" below this answer, then below that one, and chooses there to undo these changes, too.'
    : 'What was discarded or deleted later comes back when the user clicks "Restore to this point" beside their last message before that, which also undoes your answer to it.';

/** Whether a file, without what this answer has changed in it, is as the last commit holds it. */
async function wasCommitted(folder: string, path: string, answer: string): Promise<boolean> {
  const file = { path: folder, filepath: path };
  // A failure of git counts as not clean, and the failures below count as no match. In doubt the
  // result is false, which makes the restore check for unseen text.
  if (await gitIsPathClean(file).catch(() => false)) return true;
  const former = await planReturn(folder, `before-${answer}`, path).catch(() => null);
  const committed = await gitResolveRef({ path: folder, ref: `HEAD:./${path}` }).catch(() => null);
  // Covers a file that was committed and then edited by this same answer. It is not clean now, but
  // the content recorded from before the answer has the id of the object at HEAD, so only the
  // answer's own edits differ from the commit.
  return committed !== null && former?.steps[0]?.target?.id === committed;
}

export const gitShowFileTool = defineTool({
  name: "git_show_file",
  effect: "reads",
  needsCode: true,
  summary: "Show a file's contents as of a specific git revision.",
  description: "Read a file as it was at a revision.",
  input: z.object({
    revision: z.string(),
    file_path: z.string(),
    start_line_one_indexed: count.optional(),
    end_line_one_indexed_inclusive: count.optional(),
  }),
  scopedPaths: ({ file_path }) => [file_path],
  failure: () => "Error showing file",
  lengthFactor: fileLengthFactor,
  async run({ revision, file_path: filePath, ...input }, { inFolder, maxLength }) {
    const startLine = input.start_line_one_indexed;
    const lines = { startLine, endLineInclusive: input.end_line_one_indexed_inclusive };
    const { content, truncated } = await inFolder(async (path) => {
      const reversal = await planReturn(path, revision, filePath);
      if (!reversal) return showGitFile({ path, revision, filePath, ...lines });
      // The plan was made for one path, so its first step is the one to read. A target that is not
      // a file means that the path held none before that answer.
      const [step] = reversal.steps;
      if (!step) throw preconditionError("That answer did not change the file: read it as it is.");
      const bytes = isFile(step.target) && (await readContent(step.target!.id));
      if (!bytes) throw preconditionError("There was no such file before that answer.");
      return showHistoricalText(bytes, step.path, lines);
    });
    return fitFileLines(content, { startLine, maxLength, isCut: truncated });
  },
});

export const gitRestoreFileTool = defineTool({
  name: "git_restore_file",
  effect: "edits",
  // To take back its own last answer.
  isEssential: true,
  needsCode: true,
  summary: "Restore a file to its contents at a specific git revision.",
  description:
    "Put a file back to what it was at a revision. HEAD lacks what was never committed, such as your own edits.",
  input: z.object({
    revision: z.string(),
    file_path: z.string(),
  }),
  scopedPaths: ({ file_path }) => [file_path],
  failure: () => "Error restoring file",
  run: ({ revision, file_path }, call) =>
    changeFiles(call, async (folder) => {
      const { relativePath } = await locateRemovable(folder, file_path);
      // Stands ahead of both ways to restore, so a refusal comes before anything is written.
      await assertHoldsNoMission(folder, { relativePath });
      const reversal = await planReturn(folder, revision, relativePath);
      if (reversal) {
        if (reversal.steps.length === 0)
          throw preconditionError(
            `The file has no change of that answer, so it stays as it is. ${describeWayBack(relativePath)}`,
          );
        // Takes the way through the record, which never touches git's version of the file. The
        // paths that were really changed are handed on to changeFiles.
        const { changed, busy } = await carryOut(folder, reversal);
        if (busy.length > 0) throw preconditionError("Another program is changing the file.");
        const result = `Restored ${relativePath} to ${revision}. What the user has entered in the app keeps the form that your answer gave it, so read that form, too.`;
        return { paths: changed, result };
      }
      const text = { path: relativePath, written: "" };
      // Git is about to overwrite the file. When the last commit holds its text, nothing needs
      // asking; otherwise describeUnseenText may give a reason to refuse, and that ends the call
      // while the file is still untouched.
      const refusal =
        !(await wasCommitted(folder, relativePath, call.requestId)) &&
        (await describeUnseenText(call.knownFiles, folder, text));
      if (refusal) throw new ToolFailure(refusal);
      // Has to run once before the restore and once after it, as the first reading is gone from
      // disk by then. A file without readable text counts as having no lines, and blank lines are
      // left out.
      const readLines = async () =>
        ((await findTextForPrompt(folder, relativePath)) ?? "")
          .split("\n")
          .filter((line) => line.trim());
      const former = await readLines();
      const { path } = await restoreGitFile({ path: folder, revision, filePath: file_path });
      const left = new Set(await readLines());
      // Compares by content and not by position, so a line that only moved is not gone. If the
      // file had a, b, b, c and now has a, c, d, the result is 2 of 4; a single b left anywhere
      // would make it 0.
      const gone = former.filter((line) => !left.has(line)).length;
      // Weak models take the last commit for their last answer, and would tell the user that all is back.
      const loss = gone > 0 ? ` Of the ${former.length} lines that it had, ${gone} are gone.` : "";
      return { paths: [path], result: `Restored ${path} to ${revision}.${loss}` };
    }),
});
