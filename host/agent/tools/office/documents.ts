/*
 * Defines the tools that create and edit Word documents. `format` holds what is special to docx:
 * building a file from a spec, and making single changes in an existing one. Both go through a
 * document tree that `generateOfficeDocument` turns into bytes. `defineCreateTool` and
 * `defineEditTool` add the rest, and both get the same `format`, so a document written anew by an
 * edit is built like a new one.
 */
import { z } from "zod";
import type { DocumentTree } from "#bridge/shared/office/document-tree.ts";
import { officeTextLines } from "#bridge/shared/office/text.ts";
import {
  buildDocxFromToolInput,
  describeUnshownText,
  type DocumentInput,
  hasDocumentContent,
} from "#host/office/documents/builders/docx.ts";
import { generateOfficeDocument } from "#host/office/documents/codec/index.ts";
import type { DocumentChange } from "#host/office/documents/edits/document.ts";
import { parseOfficeFile } from "#host/office/documents/parsing/parse-office-file.ts";
import { fillContent } from "#host/office/documents/templates/placeholders.ts";
import { anyRecord, colorFields, optionalText, recordList } from "./fields.ts";
import {
  defineCreateTool,
  defineEditTool,
  type OfficeFormat,
  type WithValues,
} from "./write-tools.ts";

const format: OfficeFormat<DocumentInput & WithValues, DocumentChange> = {
  kind: "docx",
  noun: "document",
  hasContent: hasDocumentContent,
  generate: async (input) => {
    const tree = buildDocxFromToolInput(input);
    const bytes = await generateOfficeDocument(fillContent(tree, input.values));
    // Takes the tree as it was built, before the values were filled in, so the input is compared
    // with what was made of it and not with replaced text.
    return { bytes, remark: describeUnshownText(input, tree) };
  },
  change: async (bytes, changes, isSealed) => {
    // Loaded with the first change; creating a document does not need it.
    const { changeDocument } = await import("#host/office/documents/edits/document.ts");
    const { tree, replaced } = changeDocument(await parseOfficeFile("docx", bytes), changes);
    // The seal is carried over as it was found. `assertReplacesOwn` relies on it later: a user's
    // own file must stay unsealed after a small change, or a tool could then replace it whole, and
    // a sealed one must stay sealed to remain replaceable.
    const written = await generateOfficeDocument({ ...tree, isSealed });
    // Compares the changed tree with what the new bytes really hold, so it has to come after
    // writing.
    const lost = await findLostNotes(tree, written);
    // Lost notes join the list of replaced texts. Changes find their place by text and not by
    // number, so none of them moves places that the model has to know.
    return { bytes: written, replaced: [...replaced, ...lost], movesPlaces: false };
  },
  usesPlace: () => false,
};

/**
 * Keeps footnotes and endnotes and drops the other margins. The lines of a note are joined by a
 * space, so "See" and "page 4" become "See page 4", and a different line break makes no difference
 * to the comparison. Notes without text are left out.
 */
const notesOf = ({ margins = [] }: DocumentTree): string[] =>
  margins
    .filter(({ kind }) => kind === "footnote" || kind === "endnote")
    .map(({ children }) => officeTextLines(children).join(" ").trim())
    .filter(Boolean);

/** A note goes with its sentence, also where a model has written that anew in another place. */
async function findLostNotes(tree: DocumentTree, written: Uint8Array): Promise<string[]> {
  const notes = notesOf(tree);
  // Spares a document without notes the second parsing.
  if (notes.length === 0) return [];
  // Compared by text, so a note that has only moved to another place or number is not reported.
  const left = new Set(notesOf(await parseOfficeFile("docx", written)));
  return notes.filter((note) => !left.has(note)).map((note) => `Footnote that is gone: ${note}`);
}

/**
 * A string is Markdown, an array holds blocks. The blocks are open records, so their fields are
 * not checked here.
 */
const content = z.union([z.string(), z.array(anyRecord)]).optional();
const sections = z.array(z.union([anyRecord, z.string()])).optional();

/**
 * Only `filename` is required. The schema therefore lets a spec without any content through, and
 * what to do with one is decided after it.
 */
const createInput = z.object({
  filename: z.string().describe("Output filename ending in .docx"),
  template: optionalText.describe(
    "Template name (optional), or the path of the user's own file to fill. If omitted, generates custom-designed document from markdown/blocks.",
  ),
  values: anyRecord
    .optional()
    .describe(
      'Map of placeholder -> replacement text, e.g. { "[Client / Company Name]": "Acme Corp", "[$ amount]": "$5,000" }.',
    ),
  ...colorFields,
  title: optionalText.describe("Document title."),
  subtitle: optionalText.describe("Document subtitle."),
  author: optionalText.describe("Document author or metadata."),
  date: optionalText.describe("Document date metadata."),
  markdown: optionalText.describe(
    "Full document content formatted in Markdown (headings, lists, tables, callouts, bold/italic).",
  ),
  content: content.describe("Markdown string or array of document blocks."),
  blocks: recordList.describe(
    "Each has a type, and what that shows. heading: text and level. paragraph and callout: text. bullet_list and numbered_list: items. table: headers and rows. divider and spacer: nothing.",
  ),
  sections,
});

/**
 * The last argument is true for a spec that names a template, and for one with neither title nor
 * content. A filename alone gives true, a filename with a title gives false.
 */
export const createDocumentTool = defineCreateTool<z.infer<typeof createInput>, DocumentChange>(
  format,
  {
    summary: "Create a Word document (.docx) from a JSON spec.",
    description:
      'Create a Word document (.docx). You can use a template (pass "template" and "values") OR create custom-designed documents (pass "markdown", "content", "blocks", or "sections"). Set "colorScheme" to recolor.',
    input: createInput,
  },
  (input) => Boolean(input.template) || !(input.title || hasDocumentContent(input)),
);

/**
 * Every field of a change is optional, so the schema accepts an empty object and also one that
 * mixes `find` with `delete_row`. It does not settle which kind of change is meant. The same input
 * also takes the fields for writing the document anew.
 */
export const editDocumentTool = defineEditTool(format, {
  summary: "Edit an existing Word document (.docx).",
  description:
    'Edit an existing Word document (.docx). "changes" changes single places and leaves everything else as it is: take it for whatever the user has not asked to write anew. A file that a tool has written can also be regenerated from a template with corrected values/colors, or overwritten with custom markdown/blocks/sections.',
  input: z.object({
    filename: z.string().describe("Existing .docx file to edit"),
    changes: z
      .array(
        z.object({
          find: optionalText,
          replace: optionalText,
          all: z.boolean().optional(),
          after_row: optionalText,
          cells: z.array(z.string()).optional(),
          delete_row: optionalText,
        }),
      )
      .optional()
      .describe(
        'In order. { "find": "1.450,00 €", "replace": "1.500,00 €" } changes a text that stands once, or each with "all": true. Both are Markdown, as you have read it: "## § 5", "- item", "**bold**" or a table in it become what they mean. A mark as ![Roof](picture-48213) is a picture, chart, equation or text box: keep it in your new text, or write it where that should stand. A paragraph left without text goes. { "after_row": "text in a table row", "cells": ["..."] } adds a row below that one, { "delete_row": "text in it" } takes one away.',
      ),
    template: optionalText.describe("Base template name (optional)."),
    values: anyRecord.optional(),
    ...colorFields,
    title: optionalText.describe("Document title"),
    subtitle: optionalText.describe("Document subtitle"),
    author: optionalText,
    date: optionalText,
    markdown: optionalText.describe("Markdown text content"),
    content: content.describe("Markdown string or array of blocks"),
    blocks: recordList,
    sections,
  }),
});
