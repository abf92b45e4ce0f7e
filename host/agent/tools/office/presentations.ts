/*
 * Describes how .pptx content is generated, changed and judged, and hands that to the shared
 * builders of the create and edit tools. Those decide which path a call takes: a template goes
 * around this code, slides go through generate, and single changes go through change. Both paths
 * here end in the codec, which turns a slide tree into bytes; writing the file and reporting to
 * the model happen in the shared code.
 */
import { z } from "zod";
import {
  buildPptxFromToolInput,
  describeUnshown,
  type PresentationInput,
} from "#host/office/documents/builders/pptx.ts";
import { generateOfficePresentation } from "#host/office/documents/codec/index.ts";
import type { PresentationChange } from "#host/office/documents/edits/presentation.ts";
import { parseOfficeFile } from "#host/office/documents/parsing/parse-office-file.ts";
import { fillContent } from "#host/office/documents/templates/placeholders.ts";
import { anyRecord, colorFields, optionalText, recordList } from "./fields.ts";
import {
  defineCreateTool,
  defineEditTool,
  type OfficeFormat,
  type WithValues,
} from "./write-tools.ts";

const format: OfficeFormat<PresentationInput & WithValues, PresentationChange> = {
  kind: "pptx",
  noun: "presentation",
  // Missing and empty slides both count as no content, so a call with "slides": [] can still take
  // the template path.
  hasContent: ({ slides = [] }) => slides.length > 0,
  // The tree is built with its placeholders still in it, and fillContent puts in the values just
  // before encoding. Each remark pairs a spec with the built slide at the same index, so the
  // builder has to keep one slide for each spec, in order: spec 0 is reported as "Slide 1".
  generate: async (input) => {
    const tree = buildPptxFromToolInput(input);
    const bytes = await generateOfficePresentation(fillContent(tree, input.values));
    const remarks = (input.slides ?? []).map((spec, index) =>
      describeUnshown(spec, tree.slides[index], `Slide ${index + 1}`),
    );
    return { bytes, remark: remarks.filter(Boolean).join("\n") };
  },
  // Everything but the tree is passed on as it came: replaced and movesPlaces tell the shared code
  // what to report and whether slide numbers still hold. isSealed goes onto the tree, because the
  // codec gets nothing else.
  change: async (bytes, changes, isSealed) => {
    const { changePresentation } = await import("#host/office/documents/edits/presentation.ts");
    const { tree, ...result } = changePresentation(await parseOfficeFile("pptx", bytes), changes);
    return { ...result, bytes: await generateOfficePresentation({ ...tree, isSealed }) };
  },
  // A text that is quoted can't be confused with another.
  usesPlace: ({ find }) => find === undefined,
};

/**
 * Slides win over a template when both are passed. A title without either is enough to generate a
 * file, and an unknown template name falls back to the default with a note.
 */
export const createPresentationTool = defineCreateTool(format, {
  summary: "Create a PowerPoint presentation (.pptx) from a JSON spec.",
  description:
    'Create a PowerPoint presentation (.pptx). You can use a template (pass "template" and "values") OR create custom slides (pass "slides").',
  input: z.object({
    filename: z.string().describe("Output filename ending in .pptx"),
    template: optionalText.describe(
      "Template name (optional), or the path of the user's own file to fill. If omitted, generates custom deck from slides.",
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

/**
 * A non-empty "changes" wins over slides, and slides win over a template. All fields of a change
 * are optional, since one object shape covers replacing, adding and deleting.
 */
export const editPresentationTool = defineEditTool(format, {
  summary: "Edit an existing PowerPoint presentation (.pptx).",
  description:
    'Edit an existing PowerPoint presentation (.pptx). "changes" changes single places and leaves everything else as it is: take it for whatever the user has not asked to write anew. A file that a tool has written can also be regenerated from a template with corrected values/colors, or overwritten with custom slides.',
  input: z.object({
    filename: z.string().describe("Existing .pptx file to edit"),
    changes: z
      .array(
        z.object({
          slide: z.number().optional(),
          find: optionalText,
          replace: optionalText,
          all: z.boolean().optional(),
          content: anyRecord.optional(),
          after_slide: z.number().optional(),
          delete_slide: z.number().optional(),
        }),
      )
      .optional()
      .describe(
        'In order. Slides count as in the file that you have read, whatever was added or deleted before. { "slide": 3, "find": "Sales: 10", "replace": "Sales: 12" } changes a text that stands once, or each with "all": true; a line break in it begins another bullet. { "after_slide": 3, "content": {...} } adds a slide, as create_presentation takes it, and { "slide": 3, "content": {...} } puts it in place of that one, whose pictures and charts stay if the title does. { "delete_slide": 3 }.',
      ),
    template: optionalText.describe("Base template name (optional)."),
    values: anyRecord.optional(),
    ...colorFields,
    title: optionalText,
    slides: recordList,
  }),
});
