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
  description: "List the uncommitted changes.",
  input: z.object({}),
  failure: () => "Error reading git status",
  run: (_input, { inFolder }) => inFolder((path) => readGitStatus({ path })),
});

export const gitDiffTool = defineTool({
  name: "git_diff",
  description: "Show the uncommitted changes, of all files or of one.",
  input: z.object({
    file_path: z.string().optional(),
    context_lines: count.optional(),
  }),
  failure: () => "Error reading git diff",
  run: ({ file_path, context_lines }, { inFolder }) =>
    inFolder((path) => readGitDiff({ path, filePath: file_path, contextLines: context_lines })),
});

export const gitLogTool = defineTool({
  name: "git_log",
  description: "List recent commits, of all files or of one.",
  input: z.object({
    revision: z.string().optional(),
    max_count: count.optional(),
    file_path: z.string().optional(),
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
  description: "Show what a commit changed.",
  input: z.object({ revision: z.string() }),
  failure: () => "Error showing commit",
  run: ({ revision }, { inFolder }) => inFolder((path) => showGitCommit({ path, revision })),
});

export const gitShowFileTool = defineTool({
  name: "git_show_file",
  description: "Read a file as it was at a revision.",
  input: z.object({
    revision: z.string(),
    file_path: z.string(),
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
  description: "Put a file back to what it was at a revision.",
  input: z.object({
    revision: z.string(),
    file_path: z.string(),
  }),
  scopedPaths: ({ file_path }) => [file_path],
  failure: () => "Error restoring file",
  run: ({ revision, file_path }, call) =>
    changeFiles(call, async (folder) => {
      const { path } = await restoreGitFile({ path: folder, revision, filePath: file_path });
      return { paths: [path], result: `Restored ${path} to ${revision}.` };
    }),
});
