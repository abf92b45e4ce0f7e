/*
 * Gives agents two ways to read: the text of an office file, from a chosen line on, and the
 * templates with their placeholders. The first records in the known files of the call what was
 * read, which edits rely on later; the second touches no file of the user.
 */
import { z } from "zod";
import { noteReading } from "#host/chat/known-files/unseen-text.ts";
import { defineTool, everyAgent } from "../../tool-set/tool.ts";
import { fileLengthFactor, fitFileLines } from "../files/file-lines.ts";
import { locateToRead } from "../files/locate-to-read.ts";
import { optionalText } from "./fields.ts";
import { readOfficeFile } from "./office-files.ts";
import { loadTemplates, officeTool } from "./write-tools.ts";

export const readOfficeFileTool = defineTool({
  name: "read_office_file",
  effect: "reads",
  offeredTo: everyAgent,
  summary: "Read and parse an existing office file (.docx/.pptx/.xlsx).",
  description:
    "Read an office file: .docx and .pptx as Markdown, .xlsx as rows of `B2: value` and `B3: =formula -> result`.",
  input: z.object({
    filename: z.string(),
    start_line_one_indexed: z.number().describe("Read on from this line.").optional(),
  }),
  failure: () => "Error reading office file",
  lengthFactor: fileLengthFactor,
  // The whole file is read on each call, also when reading on, and cut to the wanted lines
  // afterwards.
  async run({ filename, start_line_one_indexed: startLine = 1 }, call) {
    const { inFolder, knownFiles, maxLength } = call;
    const text = await inFolder(async (folder) => {
      // Noting takes two steps: it is prepared before the read, and noteLines completes it after.
      // If readOfficeFile throws, noteLines is not reached.
      const noteLines = await noteReading(knownFiles, folder, await locateToRead(folder, filename));
      const shown = await readOfficeFile(folder, filename);
      noteLines();
      return shown;
    });
    // Lines count from 1 and the array from 0, so startLine 5 drops four lines. startLine is
    // passed along below, since the joined rest no longer tells where it began.
    const lines = text.split("\n").slice(startLine - 1);
    return fitFileLines(lines.join("\n"), { startLine, maxLength, isCut: false });
  },
});

export const readOfficeTemplateTool = defineTool({
  name: "read_office_template",
  ...officeTool,
  effect: "reads",
  summary: "List document/presentation templates and their [placeholders].",
  description:
    "List the available document/spreadsheet/presentation templates, their [placeholders], color schemes, and custom design layouts. Pass a template name to see its placeholders; omit to list all templates.",
  input: z.object({ template: optionalText }),
  failure: () => "Error reading template",
  async run({ template: id }) {
    const { describeOfficeTemplate, listOfficeTemplates } =
      await import("#host/office/documents/templates/describe.ts");
    if (!id) return listOfficeTemplates();
    // The input names no kind, so the search covers all of them. An unknown name comes back as a
    // normal result, not as a failure.
    const template = (await loadTemplates()).findTemplateInAnyKind(id);
    return template ? describeOfficeTemplate(id, template) : `Unknown template: ${id}`;
  },
});
