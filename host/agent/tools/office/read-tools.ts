import { z } from "zod";
import { defineTool } from "../../tool-set/tool.ts";
import { optionalText } from "./fields.ts";
import { readOfficeText } from "./office-files.ts";
import { loadTemplates } from "./write-tools.ts";

export const readOfficeFileTool = defineTool({
  name: "read_office_file",
  description:
    "Read and parse an existing office file (.docx/.pptx/.xlsx) and return its text content, so you can review it before editing.",
  input: z.object({ filename: z.string() }),
  failure: () => "Error reading office file",
  run: ({ filename }, { inFolder }) => inFolder((folder) => readOfficeText(folder, filename)),
});

export const readOfficeTemplateTool = defineTool({
  name: "read_office_template",
  description:
    "List the available document/spreadsheet/presentation templates, their [placeholders], color schemes, and custom design layouts. Pass a template name to see its placeholders; omit to list all templates.",
  input: z.object({ template: optionalText }),
  failure: () => "Error reading template",
  async run({ template: id }) {
    const { describeOfficeTemplate, listOfficeTemplates } =
      await import("#host/office/documents/templates/describe.ts");
    if (!id) return listOfficeTemplates();
    const template = (await loadTemplates()).findTemplateInAnyKind(id);
    return template ? describeOfficeTemplate(id, template) : `Unknown template: ${id}`;
  },
});
