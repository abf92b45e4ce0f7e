import { join } from "node:path";
import { z } from "zod";
import { readFileLines } from "#host/apps/files/bounded-reader.ts";
import { resolveAttachment } from "#host/apps/files/media-manifest.ts";
import { fromAppRoot } from "#host/apps/files/from-app-root.ts";
import { inFolderOfPath, isInReferencedApp } from "#host/chat/mentions/apps.ts";
import { noteReading } from "#host/chat/known-files/unseen-text.ts";
import { officeKindOf } from "#host/office/documents/codec/index.ts";
import { defineTool, everyAgent } from "../../tool-set/tool.ts";
import { readOfficeText } from "../office/office-files.ts";
import { fileLengthFactor, fitFileLines } from "./file-lines.ts";

export const readFileTool = defineTool({
  name: "read_file",
  effect: "reads",
  offeredTo: everyAgent,
  summary: "Read a file's contents from the current app's project.",
  description: "Read a file, or some of its lines.",
  input: z.object({
    file_path: z.string(),
    start_line_one_indexed: z.number().optional(),
    end_line_one_indexed_inclusive: z.number().optional(),
  }),
  scopedPaths: ({ file_path }) => [file_path],
  failure: ({ file_path = "file" }) => `Error reading ${file_path}`,
  lengthFactor: fileLengthFactor,
  async run(input, call) {
    const { maxLength, knownFiles } = call;
    const startLine = input.start_line_one_indexed;
    const lastLine = input.end_line_one_indexed_inclusive;
    if (officeKindOf(input.file_path)) {
      const text = await inFolderOfPath(input.file_path, call, readOfficeText);
      const lines = text.split("\n").slice((startLine ?? 1) - 1, lastLine);
      return fitFileLines(lines.join("\n"), { startLine, maxLength, isCut: false });
    }
    const { content, truncated } = await inFolderOfPath(
      input.file_path,
      call,
      async (appPath, path) => {
        const filePath = await locate(appPath, path);
        if (!isInReferencedApp(input.file_path)) await noteReading(knownFiles, appPath, filePath);
        return readFileLines({
          rootPath: appPath,
          filePath,
          displayPath: input.file_path,
          startLine,
          endLineInclusive: lastLine,
        });
      },
    );
    return fitFileLines(content, { startLine, maxLength, isCut: truncated });
  },
});

async function locate(appPath: string, path: string): Promise<string> {
  const attachment = path.startsWith("attachments:") && (await resolveAttachment(appPath, path));
  return attachment ? attachment.filePath : join(appPath, fromAppRoot(appPath, path));
}
