import { isAbsolute, join } from "node:path";
import { z } from "zod";
import { readFileLines, truncationNotice } from "#host/apps/files/bounded-reader.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { defineTool } from "../../tool-set/tool.ts";

export const readFileTool = defineTool({
  name: "read_file",
  description: "Read file contents (optional start/end lines). Large files truncated.",
  input: z.object({
    file_path: z.string().describe("File path relative to the project root."),
    start_line_one_indexed: z.number().describe("First line to read (1-indexed).").optional(),
    end_line_one_indexed_inclusive: z.number().optional(),
  }),
  scopedPaths: ({ file_path }) => [file_path],
  failure: ({ file_path = "file" }) => `Error reading ${file_path}`,
  run: (input, { inFolder }) =>
    inFolder(async (appPath) => {
      // A sub-agent is told where the app is; "does not exist" would send it the wrong way.
      if (isAbsolute(input.file_path) && isWithin(appPath, input.file_path))
        throw new Error("file_path must be relative to the project root.");
      const { content, truncated } = await readFileLines({
        rootPath: appPath,
        filePath: join(appPath, input.file_path),
        displayPath: input.file_path,
        startLine: input.start_line_one_indexed,
        endLineInclusive: input.end_line_one_indexed_inclusive,
      });
      return truncated ? content + truncationNotice : content;
    }),
});
