/*
 * Deletes a file or a whole folder and tells the model what went with it. It runs within
 * `changeFiles`, which records the deletion for an undo and then announces it. The order matters:
 * the entry is looked up, checked and listed while it still exists, and removed last.
 */
import { z } from "zod";
import { fitLines } from "#bridge/shared/fit-lines.ts";
import { listAppFiles } from "#host/apps/files/list-files.ts";
import { removeProjectEntry } from "#host/base/project-folder.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { locateUndoable } from "#host/chat/applier/locate.ts";
import { assertHoldsNoMission } from "#host/chat/applier/mission-ledgers.ts";
import { defineTool } from "../../tool-set/tool.ts";
import { changeFiles } from "./change-files.ts";

export const deleteFileTool = defineTool({
  name: "delete_file",
  effect: "edits",
  isEssential: true,
  summary: "Delete a file from the project.",
  description: "Delete a file or folder.",
  input: z.object({ file_path: z.string() }),
  scopedPaths: ({ file_path }) => [file_path],
  failure: ({ file_path = "file" }) => `Error deleting ${file_path}`,
  run: ({ file_path }, call) =>
    changeFiles(call, async (folder) => {
      const { relativePath, fullPath } = await locateUndoable(folder, file_path);
      const entry = await findEntry(fullPath);
      // A missing path is an error, so that the model doesn't take a wrong path for a deletion
      // that worked.
      if (!entry) throw new Error(`${relativePath} does not exist.`);
      await assertHoldsNoMission(folder, { relativePath });
      // Weak models name the folder of the file that they mean, and would take it for the file.
      const files = entry.isDirectory() ? await listAppFiles(fullPath, folder) : [];
      await removeProjectEntry(folder, relativePath);
      // With 120 files of which 40 fit, the list ends in "... and 80 more".
      const describeRest = (shown: number) => `... and ${files.length - shown} more`;
      const lost =
        files.length > 0 ? ` with all of this:\n${fitLines(files, 1000, describeRest)}` : ".";
      // For a folder, `paths` holds its name alone and not the files below it, hence the full
      // sync.
      return {
        paths: [relativePath],
        needsFullSync: true,
        result: `Deleted ${relativePath}${lost}`,
      };
    }),
});
