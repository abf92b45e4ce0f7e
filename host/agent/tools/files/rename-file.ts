import { mkdir, rename } from "node:fs/promises";
import { dirname } from "node:path";
import { z } from "zod";
import { assertStaysDotenv } from "#host/base/dotenv.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { locateFile, locateRemovable } from "#host/chat/applier/locate.ts";
import { defineTool } from "../../tool-set/tool.ts";
import { changeFiles } from "./change-files.ts";

export const renameFileTool = defineTool({
  name: "rename_file",
  effect: "edits",
  summary: "Rename or move a file within the project.",
  description: "Rename or move a file or folder.",
  input: z.object({
    from: z.string(),
    to: z.string(),
  }),
  scopedPaths: ({ from, to }) => [from, to],
  failure: ({ from = "file" }) => `Error renaming ${from}`,
  run: (input, call) =>
    changeFiles(call, async (folder) => {
      assertStaysDotenv(input.from, input.to);
      const from = await locateRemovable(folder, input.from);
      const to = await locateFile(folder, input.to);
      // Where case is ignored, a new spelling of the name finds the file itself.
      const isSameFile = from.fullPath.toLowerCase() === to.fullPath.toLowerCase();
      if (!isSameFile && (await findEntry(to.fullPath)))
        throw new Error(
          `${to.relativePath} exists already. Delete it first, or choose another name.`,
        );
      await mkdir(dirname(to.fullPath), { recursive: true });
      await rename(from.fullPath, to.fullPath);
      const paths = [from.relativePath, to.relativePath];
      return { paths, needsFullSync: true, result: `Renamed ${paths.join(" to ")}.` };
    }),
});
