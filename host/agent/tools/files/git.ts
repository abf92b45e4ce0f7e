import { z } from "zod";
import {
  readGitDiff,
  readGitLog,
  readGitStatus,
  restoreGitFile,
  showGitCommit,
  showGitFile,
} from "#host/git/index.ts";
import { defineTool } from "../../tool-set/tool.ts";
import { changeFiles } from "./change-files.ts";

const count = z.number().transform((value) => Math.max(0, Math.floor(value)));

export const gitStatusTool = defineTool({
  name: "git_status",
  description: "Show the git working tree status (changed/added/deleted files).",
  input: z.object({}),
  failure: () => "Error reading git status",
  run: (_input, { inFolder }) => inFolder((path) => readGitStatus({ path })),
});

export const gitDiffTool = defineTool({
  name: "git_diff",
  description: "Show the git diff of uncommitted changes (optionally for one file).",
  input: z.object({
    file_path: z.string().describe("Restrict the diff to a single file.").optional(),
    context_lines: count.describe("Context lines around changes.").optional(),
  }),
  failure: () => "Error reading git diff",
  run: ({ file_path, context_lines }, { inFolder }) =>
    inFolder((path) => readGitDiff({ path, filePath: file_path, contextLines: context_lines })),
});

export const gitLogTool = defineTool({
  name: "git_log",
  description: "Show recent git commit history.",
  input: z.object({
    revision: z.string().describe("Optional revision to start from.").optional(),
    max_count: count.describe("Maximum number of commits.").optional(),
    file_path: z.string().describe("Restrict to commits touching this file.").optional(),
  }),
  failure: () => "Error reading git log",
  run: ({ revision, max_count, file_path }, { inFolder }) =>
    inFolder((path) =>
      readGitLog({
        path,
        revision: revision || undefined,
        maxCount: max_count,
        filePath: file_path,
      }),
    ),
});

export const gitShowCommitTool = defineTool({
  name: "git_show_commit",
  description: "Show the details and file changes of a specific git commit.",
  input: z.object({ revision: z.string().describe("The commit hash to show.") }),
  failure: () => "Error showing commit",
  run: ({ revision }, { inFolder }) => inFolder((path) => showGitCommit({ path, revision })),
});

export const gitShowFileTool = defineTool({
  name: "git_show_file",
  description: "Show a file's contents as of a specific git revision.",
  input: z.object({
    revision: z.string().describe("The commit hash."),
    file_path: z.string().describe("The file path."),
    start_line_one_indexed: count.optional(),
    end_line_one_indexed_inclusive: count.optional(),
  }),
  scopedPaths: ({ file_path }) => [file_path],
  failure: () => "Error showing file",
  run: (input, { inFolder }) =>
    inFolder((path) =>
      showGitFile({
        path,
        revision: input.revision,
        filePath: input.file_path,
        startLine: input.start_line_one_indexed,
        endLineInclusive: input.end_line_one_indexed_inclusive,
      }),
    ),
});

export const gitRestoreFileTool = defineTool({
  name: "git_restore_file",
  description: "Restore a file to its contents at a specific git revision.",
  input: z.object({
    revision: z.string().describe("The commit hash to restore from."),
    file_path: z.string().describe("The file path to restore."),
  }),
  scopedPaths: ({ file_path }) => [file_path],
  failure: () => "Error restoring file",
  run: ({ revision, file_path }, call) =>
    changeFiles(call, async (folder) => {
      const { path } = await restoreGitFile({ path: folder, revision, filePath: file_path });
      return { paths: [path], result: `Restored ${path} to ${revision}.` };
    }),
});
