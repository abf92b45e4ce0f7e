import { z } from "zod";
import { errorMessage } from "#bridge/shared/errors.ts";
import { executeCopyTag, readCopySource } from "#host/chat/applier/copy-file.ts";
import { locateFile } from "#host/chat/applier/locate.ts";
import { assertHoldsNoMission } from "#host/chat/applier/mission-ledgers.ts";
import { inFolderOfPath, isInReferencedApp } from "#host/chat/mentions/apps.ts";
import { defineTool } from "../../tool-set/tool.ts";
import { announceChange } from "./change-files.ts";

export const copyFileTool = defineTool({
  name: "copy_file",
  effect: "edits",
  summary: "Copy a file to a new path within the project.",
  description: "Copy a file, also an attachment.",
  input: z.object({
    from: z.string(),
    to: z.string(),
  }),
  scopedPaths: ({ from, to }) => [from, to],
  failure: ({ from = "file" }) => `Error copying ${from}`,
  run: ({ from, to }, call) =>
    announceChange(call, async () => {
      await call.inFolder(async (folder) =>
        assertHoldsNoMission(folder, await locateFile(folder, to)),
      );
      const { appId, requestId } = call;
      const source = isInReferencedApp(from)
        ? await inFolderOfPath(from, call, readCopySource)
        : from;
      const copy = { from: source, to, appId, requestId };
      const { deployError, path, changes } = await executeCopyTag(copy);
      await call.knownFiles.follow(changes, "the change");
      const warning = deployError
        ? ` Deploying the function failed: ${errorMessage(deployError)}`
        : "";
      return { paths: [path], result: `Copied ${from} to ${path}.${warning}` };
    }),
});
