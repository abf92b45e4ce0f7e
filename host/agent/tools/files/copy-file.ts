import { z } from "zod";
import { errorMessage } from "#bridge/shared/errors.ts";
import { executeCopyTag } from "#host/chat/applier/copy-file.ts";
import { locateFile } from "#host/chat/applier/locate.ts";
import { defineTool } from "../../tool-set/tool.ts";
import { changeFiles } from "./change-files.ts";

export const copyFileTool = defineTool({
  name: "copy_file",
  description: "Copy a file to a new path within the project.",
  input: z.object({
    from: z.string().describe("Source path relative to the project root."),
    to: z.string().describe("Destination path relative to the project root."),
  }),
  scopedPaths: ({ from, to }) => [from, to],
  failure: ({ from = "file" }) => `Error copying ${from}`,
  run: ({ from, to }, call) =>
    changeFiles(call, async () => {
      const { deployError } = await executeCopyTag({ from, to, appId: call.appId });
      const { relativePath } = await locateFile(call.appPath, to);
      const warning = deployError
        ? ` Deploying the function failed: ${errorMessage(deployError)}`
        : "";
      return { paths: [relativePath], result: `Copied ${from} to ${to}.${warning}` };
    }),
});
