/*
 * Replaces one passage of a file. The replacement is passed to `editText` as a function of the
 * text it is shown, and the path that comes back is reported to `changeFiles`.
 */
import { z } from "zod";
import { applySearchReplaceBlock } from "#bridge/shared/response-tags/search-replace.ts";
import { defineTool } from "../../tool-set/tool.ts";
import { changeFiles } from "./change-files.ts";
import { editText } from "./edit-text.ts";

export const searchReplaceTool = defineTool({
  name: "search_replace",
  effect: "edits",
  isEssential: true,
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
      const edit = (shown: string) => applySearchReplaceBlock(shown, search, replace);
      // The block number is fixed, since a call carries a single search text and its replacement.
      const failure = "search_replace failed: Block 1: ";
      const { path, done } = await editText(call.appId, folder, file_path, edit, failure);
      // Only the change counts as known, since the model need not have seen the rest of the file.
      return { paths: [path], knows: "the change", result: done };
    }),
});
