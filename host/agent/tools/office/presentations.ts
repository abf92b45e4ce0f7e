import { z } from "zod";
import {
  buildPptxFromToolInput,
  type PresentationInput,
} from "#host/office/documents/builders/pptx.ts";
import { generateOfficePresentation } from "#host/office/documents/codec/index.ts";
import { anyRecord, colorFields, optionalText, recordList } from "./fields.ts";
import { defineCreateTool, defineEditTool, type OfficeFormat } from "./write-tools.ts";

const format: OfficeFormat<PresentationInput> = {
  kind: "pptx",
  noun: "presentation",
  hasContent: ({ slides = [] }) => slides.length > 0,
  generate: (input) => generateOfficePresentation(buildPptxFromToolInput(input)),
};

export const createPresentationTool = defineCreateTool(format, {
  summary: "Create a PowerPoint presentation (.pptx) from a JSON spec.",
  description:
    'Create a PowerPoint presentation (.pptx). You can use a template (pass "template" and "values") OR create custom slides (pass "slides").',
  input: z.object({
    filename: z.string().describe("Output filename ending in .pptx"),
    template: optionalText.describe(
      "Template name (optional). If omitted, generates custom deck from slides.",
    ),
    values: anyRecord
      .optional()
      .describe("Map of placeholder -> replacement text when using a template."),
    ...colorFields,
    title: optionalText.describe("Presentation title."),
    slides: recordList.describe(
      "Each has a layout, a title, and what the layout shows. title, section and closing: subtitle. bullets: items. stats: stats [{ value, label }]. table: headers and rows. split: left and right, each { title, text, items }. quote: quote and author. Any may have notes, for the speaker.",
    ),
  }),
});

export const editPresentationTool = defineEditTool(format, {
  summary: "Edit an existing PowerPoint presentation (.pptx).",
  description:
    "Edit an existing PowerPoint presentation (.pptx): regenerate it from a template with corrected values/colors, or overwrite with custom slides.",
  input: z.object({
    filename: z.string().describe("Existing .pptx file to edit"),
    template: optionalText.describe("Base template name (optional)."),
    values: anyRecord.optional(),
    ...colorFields,
    title: optionalText,
    slides: recordList,
  }),
});
