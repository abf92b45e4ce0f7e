import { z } from "zod";
import { applySearchReplaceBlock } from "#bridge/shared/response-tags/search-replace.ts";
import { editShownText } from "#host/chat/applier/edit-shown-text.ts";
import { locateFile } from "#host/chat/applier/locate.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { assertKeepsMission } from "../../missions/guard-ledger.ts";
import { defineTool, ToolFailure } from "../../tool-set/tool.ts";
import { changeFiles } from "./change-files.ts";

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
      const { relativePath } = await locateFile(folder, file_path);
      const text = await readProjectText(folder, relativePath);
      if (text === null) throw new ToolFailure(`File does not exist: ${file_path}`);
      const edit = editShownText(relativePath, text, (shown) =>
        applySearchReplaceBlock(shown, search, replace),
      );
      if (!edit.success) throw new ToolFailure(`search_replace failed: Block 1: ${edit.error}`);
      await assertKeepsMission(folder, relativePath, edit.content);
      await writeProjectFile(folder, relativePath, edit.content);
      const result = `Applied edit to ${relativePath}.`;
      return { paths: [relativePath], knows: "the change", result };
    }),
});
