/*
 * Reads a file of the app, an attachment or a file of a referenced app, choosing by its path
 * between a mail view, the text of an office document and plain lines. The result is then fitted
 * into the call's length. Only after that is it known which lines the model really got, so the
 * reading is prepared before the file is read and completed at the very end.
 */
import { z } from "zod";
import { readFileLines } from "#host/apps/files/bounded-reader.ts";
import { isMail, readShownMail } from "#host/apps/files/shown-mail.ts";
import { inFolderOfPath, isInReferencedApp } from "#host/chat/mentions/apps.ts";
import { noteReading } from "#host/chat/known-files/unseen-text.ts";
import {
  describeClosedDocument,
  isClosedDocument,
  officeKindOf,
} from "#host/office/documents/codec/index.ts";
import { defineTool, everyAgent, ToolFailure } from "../../tool-set/tool.ts";
import { readOfficeFile } from "../office/office-files.ts";
import { fileLengthFactor, fitFileLines } from "./file-lines.ts";
import { locateToRead } from "./locate-to-read.ts";
import { describeOldEncoding } from "./old-encoding.ts";

export const readFileTool = defineTool({
  name: "read_file",
  effect: "reads",
  isEssential: true,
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
    // Set within the callback and called after it. It stays undefined for a mail shown whole and
    // for files of a referenced app, and then no lines are noted.
    let noteLines: Awaited<ReturnType<typeof noteReading>> | undefined;
    const { content, truncated, encoding } = await inFolderOfPath(
      input.file_path,
      call,
      async (appPath, path) => {
        const filePath = await locateToRead(appPath, path);
        const file = { rootPath: appPath, filePath, displayPath: input.file_path };
        // With a line range, a mail goes on to the readers below.
        if (isMail(path) && startLine === undefined && lastLine === undefined)
          return {
            content: await readShownMail(file),
            truncated: false,
            encoding: "utf-8" as const,
          };
        if (!isInReferencedApp(input.file_path))
          noteLines = await noteReading(knownFiles, appPath, filePath);
        if (officeKindOf(path)) {
          const lines = (await readOfficeFile(appPath, path)).split("\n");
          const wanted = lines.slice((startLine ?? 1) - 1, lastLine);
          return { content: wanted.join("\n"), truncated: false, encoding: "utf-8" as const };
        }
        // Some programs write one without a single byte that no text has.
        if (/\.pdf$/i.test(path)) throw new ToolFailure(describeClosedDocument(path));
        const lines = { startLine, endLineInclusive: lastLine };
        // Reading is tried first, and only a failure on a closed kind of document is told as such.
        // Other errors pass through unchanged.
        return readFileLines({ ...file, ...lines }).catch((error: unknown) => {
          throw isClosedDocument(path) ? new ToolFailure(describeClosedDocument(path)) : error;
        });
      },
    );
    // Nothing in the text shows it, and a page that loads the file would get other characters.
    const oldEncoding = describeOldEncoding(encoding);
    const note = oldEncoding && `\n[${oldEncoding}]`;
    // The note is added after fitting, so its length has to be taken off first.
    const room = maxLength - note.length;
    const shown = fitFileLines(content, { startLine, maxLength: room, isCut: truncated });
    // The last line says how to read on.
    const lastShown = (startLine ?? 1) + shown.split("\n").length - 2;
    // An uncut text reaches as far as was asked, where undefined stands for no given end.
    noteLines?.(startLine, shown === content ? lastLine : lastShown);
    return shown + note;
  },
});
