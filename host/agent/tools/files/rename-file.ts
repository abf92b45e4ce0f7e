/*
 * Moves a file or folder after checking both ends. The source is found first, since the real
 * target depends on whether it is a file; then come the refusals, and `moveEntry` is the last
 * step, so a refused call has moved nothing. Both paths are handed back as changed.
 */
import { basename, join } from "node:path/posix";
import { z } from "zod";
import { isOtherSpelling, moveEntry } from "#host/apps/files/transfer.ts";
import { assertStaysSecret } from "#host/base/secret-files.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { locateRemovable, locateUndoable } from "#host/chat/applier/locate.ts";
import { assertHoldsNoMission } from "#host/chat/applier/mission-ledgers.ts";
import { assertKeepsKind } from "#host/chat/applier/other-kinds.ts";
import { defineTool } from "../../tool-set/tool.ts";
import { changeFiles } from "./change-files.ts";

export const renameFileTool = defineTool({
  name: "rename_file",
  effect: "edits",
  isEssential: true,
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
      assertStaysSecret(input.from, input.to);
      const from = await locateUndoable(folder, input.from);
      const source = await findEntry(from.fullPath);
      if (!source) throw new Error(`${from.relativePath} does not exist.`);
      const named = await locateRemovable(folder, input.to);
      // Models also name the folder into which a file is to come.
      const isFolder =
        input.to.endsWith("/") || (await findEntry(named.fullPath))?.isDirectory() === true;
      // Moving src/a.ts to "lib/" gives lib/a.ts. A folder is not put inside another one this way:
      // its target stays as named, and is refused below if it exists.
      const to =
        isFolder && source.isFile()
          ? await locateRemovable(folder, join(input.to, basename(from.relativePath)))
          : named;
      // This comes before the check for an existing target, which would otherwise advise deleting
      // the very file that is to be renamed.
      if (from.fullPath === to.fullPath)
        throw new Error(`${to.relativePath} has this name already. Choose another one.`);
      // When the target is just another spelling of the source, what is found there may be the
      // source itself, so its existence is no obstacle.
      if (!isOtherSpelling(from.fullPath, to.fullPath) && (await findEntry(to.fullPath)))
        throw new Error(
          `${to.relativePath} exists already. Choose another name, or delete it first if the user wants it gone.`,
        );
      if (source.isFile()) assertKeepsKind(from.relativePath, to.relativePath);
      await assertHoldsNoMission(folder, from);
      await moveEntry(folder, from, to, { displayPath: to.relativePath });
      const paths = [from.relativePath, to.relativePath];
      return { paths, needsFullSync: true, result: `Renamed ${paths.join(" to ")}.` };
    }),
});
