import { z } from "zod";
import { applySearchReplaceBlock } from "#bridge/shared/response-tags/search-replace.ts";
import { readFileWithinLimit } from "#host/apps/files/bounded-reader.ts";
import { locateFile } from "#host/chat/applier/locate.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { assertKeepsMission } from "../../missions/guard-ledger.ts";
import { defineTool, ToolFailure } from "../../tool-set/tool.ts";
import { changeFiles } from "./change-files.ts";

const maxBytes = 20 * 1024 * 1024;

export const searchReplaceTool = defineTool({
  name: "search_replace",
  effect: "edits",
  summary: "Make a targeted edit by replacing exact text in a file.",
  description: "Replace a part of a file.",
  input: z.object({
    file_path: z.string(),
    search: z.string(),
    replace: z.string(),
  }),
  scopedPaths: ({ file_path }) => [file_path],
  failure: ({ file_path = "file" }) => `Error editing ${file_path}`,
  run: ({ file_path, search, replace }, call) =>
    changeFiles(call, async (folder) => {
      const { relativePath, fullPath } = await locateFile(folder, file_path);
      // The strict reader refuses a binary file, which writing it back as text would corrupt.
      const file = { rootPath: folder, filePath: fullPath, displayPath: file_path };
      const edit = applySearchReplaceBlock(
        await readFileWithinLimit({ ...file, maxBytes }),
        search,
        replace,
      );
      if (!edit.success) throw new ToolFailure(`search_replace failed: Block 1: ${edit.error}`);
      await assertKeepsMission({ relativePath, fullPath }, edit.content);
      await writeWholeFile(fullPath, edit.content);
      const result = `Applied edit to ${relativePath}.`;
      return { paths: [relativePath], knows: "the change", result };
    }),
});
