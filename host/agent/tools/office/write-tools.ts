// What the create and edit tools of the three formats have in common.
import type { z } from "zod";
import { refuseEnglishFigure } from "#bridge/shared/office/typed-columns.ts";
import { mapTexts } from "#host/base/map-texts.ts";
import { officeKindOf, type OfficeKind } from "#host/office/documents/codec/index.ts";
import type { ColorChoice } from "#host/office/documents/model/color-schemes.ts";
import { withoutMarks } from "#host/office/documents/model/object-marks.ts";
import { withoutSideNotes } from "#host/office/documents/model/side-notes.ts";
import type { FillableTemplate } from "#host/office/documents/templates/instantiate.ts";
import { matchTexts, toPlaceholderValues } from "#host/office/documents/templates/placeholders.ts";
import { type AgentTool, defineTool, type ToolCall, ToolFailure } from "../../tool-set/tool.ts";
import { changeFiles, type FileChange } from "../files/change-files.ts";
import {
  announceOfficeFile,
  hasRead,
  nameOfEdited,
  patchOfficeFile,
  readAppFile,
  withOfficeExtension,
  writeOfficeFile,
} from "./office-files.ts";

interface FileInput extends ColorChoice {
  filename: string;
  template?: string;
  values?: Record<string, unknown>;
  title?: string;
}

/** What the texts of the content are filled with. */
export type WithValues = Pick<FileInput, "values">;

export interface OfficeFormat<Input, Change = never> {
  kind: OfficeKind;
  /** As in the names of the tools. */
  noun: "document" | "spreadsheet" | "presentation";
  hasContent(input: Input): boolean;
  /** Generates a file from the content in the input, with a remark for the model. */
  generate(input: Input, folder: string): Promise<{ bytes: Uint8Array; remark?: string }>;
  /** Makes single changes, and leaves all else in the file as it is. */
  change(
    bytes: Uint8Array,
    changes: Change[],
    isSealed: boolean,
    folder: string,
  ): Promise<ChangedFile>;
  /** Whether a change says where by the number of a row or slide. */
  usesPlace(change: Change): boolean;
}

interface ChangedFile {
  bytes: Uint8Array;
  /** What the changed and deleted rows or slides held, and what the model has to know beside. */
  replaced: string[];
  /** Rows or slides have other numbers now. */
  movesPlaces: boolean;
}

interface ToolTexts<Input> {
  summary: string;
  description: string;
  input: z.ZodType<Input>;
}

/**
 * Office tools have large schemas and results, so only sub-agents with such work get them. Where a model with a small
 * window has sub-agents, it is told that they can do this.
 */
export const officeTool = {
  offeredTo: ["editor"],
  topic: "office",
  isEssential: true,
} satisfies Partial<AgentTool>;

const picture = /!\[[^\]]*\]\(/;
/** Of HTML and LaTeX, what models write beside Markdown. "<Name>" is a text to fill in. */
const otherMarkup = /<(?:!--|\/?(?:center|div|font|span|su[bp]|u)\b)|\\(?:newpage|pagebreak)\b/i;

/** In JSON, which writes each backslash twice. */
const latex = /\\\\(?:[a-z]+\{|times\b|cdot\b)|\$(?:[^$\n]+\^|\\\\[a-z])[^$\n]+\$/i;

/** For the model, whose texts are Markdown: what a file shows in another way than that means it. */
function describeMarkup(input: object): string {
  const isFormula = (value: unknown) => typeof value === "string" && value.startsWith("=");
  const texts = withoutSideNotes(
    JSON.stringify(input, (key, value: unknown) =>
      key === "find" || isFormula(value) ? undefined : value,
    ),
  );
  const remarks = [
    picture.test(texts) &&
      "Of your pictures, it shows only the descriptions: the office tools can't add any.",
    otherMarkup.test(texts) &&
      "It shows your HTML as text: the office tools read only Markdown, and can't add page breaks.",
    latex.test(texts) &&
      "It shows your LaTeX as text: write formulas with plain signs, as in x² + 3/4 = √7.",
  ];
  return remarks.filter(Boolean).join("\n");
}

/** The catalogue is built when it is first needed. */
export const loadTemplates = () => import("#host/office/documents/templates/registry.ts");

/**
 * A built-in template by its name, a file of the user by its path, or the default without either.
 * Undefined for an unknown name.
 */
export async function openTemplate(
  folder: string,
  kind: OfficeKind,
  { template: id, ...choice }: ColorChoice & { template?: string; title?: string },
): Promise<FillableTemplate | undefined> {
  const { instantiateOfficeTemplate, openFileTemplate } =
    await import("#host/office/documents/templates/instantiate.ts");
  const { defaultTemplates, findOfficeTemplate } = await loadTemplates();
  const builtIn = id ? findOfficeTemplate(kind, id) : defaultTemplates[kind];
  if (builtIn) return instantiateOfficeTemplate(builtIn, choice);
  if (!id || !officeKindOf(id)) return undefined;
  // One with macros would not open under the name of one without.
  if (withOfficeExtension(id, kind) !== id)
    throw new Error(`${id} is no template for a .${kind} file.`);
  return openFileTemplate(kind, await readAppFile(folder, id));
}

export function defineCreateTool<Input extends FileInput, Change>(
  format: OfficeFormat<Input, Change>,
  texts: ToolTexts<Input>,
  usesTemplate = (input: Input) => Boolean(input.template) && !format.hasContent(input),
): AgentTool {
  return defineTool({
    name: `create_${format.noun}`,
    ...officeTool,
    effect: "edits",
    ...texts,
    scopedPaths: ({ filename }) => [withOfficeExtension(filename, format.kind)],
    failure: () => `Error creating ${format.noun}`,
    run: (input, call) =>
      changeFiles(call, async (folder) => {
        if (!usesTemplate(input)) {
          if (!input.title && !format.hasContent(input))
            throw new ToolFailure("Nothing was written: pass a template or the content.");
          return write("Created", format, { folder, input, call });
        }
        const known = await openTemplate(folder, format.kind, input);
        const template =
          known ?? (await openTemplate(folder, format.kind, { ...input, template: "" }));
        const note =
          !known && (await loadTemplates()).describeReplacement(format.kind, input.template ?? "");
        return write("Created", format, { folder, input, template, note, call });
      }),
  });
}

/** An edit changes single places, or generates the whole file again. */
export function defineEditTool<Change, Input extends FileInput & { changes?: Change[] }>(
  format: OfficeFormat<Input, Change>,
  texts: ToolTexts<Input>,
): AgentTool {
  return defineTool({
    name: `edit_${format.noun}`,
    ...officeTool,
    effect: "edits",
    ...texts,
    scopedPaths: ({ filename }) => [nameOfEdited(filename, format.kind)],
    failure: () => `Error editing ${format.noun}`,
    run: (input, call) =>
      changeFiles(call, async (folder) => {
        const { changes, template: id } = input;
        const filename = nameOfEdited(input.filename, format.kind);
        if (officeKindOf(filename) !== format.kind)
          throw new ToolFailure(`Nothing was changed: ${filename} is no .${format.kind} file.`);
        if (changes?.length) return changePlaces(format, { folder, input, changes, call });
        if (withOfficeExtension(filename, format.kind) !== filename)
          throw new ToolFailure(
            `Nothing was written: ${filename} can hold macros. Change it with "changes".`,
          );
        if (format.hasContent(input)) return write("Edited", format, { folder, input, call });

        if (!id)
          throw new ToolFailure(
            'Nothing was written: pass "changes", or a template or the full new content to replace the whole file.',
          );
        const template = await openTemplate(folder, format.kind, input);
        if (!template) throw new ToolFailure(`Unknown template: ${id}`);
        return write("Edited", format, { folder, input, template, call });
      }),
  });
}

async function changePlaces<Input extends FileInput, Change>(
  format: OfficeFormat<Input, Change>,
  {
    folder,
    input,
    changes,
    call,
  }: { folder: string; input: Input; changes: Change[]; call: ToolCall },
): Promise<FileChange> {
  const usesPlaces = changes.some(format.usesPlace);
  const { path, replaced, movesPlaces } = await patchOfficeFile(
    folder,
    input.filename,
    {
      kind: format.kind,
      usesPlaces,
      change: (bytes, isSealed) => format.change(bytes, changes, isSealed, folder),
    },
    call.knownFiles,
  );
  const lines = replaced
    .slice(0, 20)
    .map((line) => (line.length > 400 ? `${line.slice(0, 400)}...` : line));
  const note = "Others have new numbers now. Read the file again before you use any.";
  return {
    paths: [path],
    knows: movesPlaces ? "nothing new" : usesPlaces ? "the text" : "the change",
    result: [
      `Edited ${path}`,
      announceOfficeFile(call, path),
      describeMarkup(mapTexts(changes, withoutMarks)),
      ...lines,
      movesPlaces && note,
    ]
      .filter(Boolean)
      .join("\n"),
  };
}

async function write<Input extends FileInput, Change>(
  verb: string,
  format: OfficeFormat<Input, Change>,
  {
    folder,
    input,
    template,
    note,
    call,
  }: {
    folder: string;
    input: Input;
    template?: FillableTemplate;
    note?: string | false;
    call: ToolCall;
  },
): Promise<FileChange> {
  const given = toPlaceholderValues(input.values);
  const values = template ? matchTexts(template.placeholders, given) : given;
  if (template && format.kind === "xlsx")
    for (const value of Object.values(input.values ?? {}))
      if (typeof value === "string") refuseEnglishFigure(value);
  const { bytes, remark } = template
    ? { bytes: await template.generate(values), remark: template.describeLeftovers(values) }
    : await format.generate(input, folder);
  const name = withOfficeExtension(input.filename, format.kind);
  const { path, loss } = await writeOfficeFile(folder, name, bytes, call);
  const announcement = announceOfficeFile(call, path);
  const lines = [`${verb} ${path}`, announcement, loss, note, remark, describeMarkup(input)];
  // What a template holds, the model knows only if it has read it.
  const { template: id } = input;
  const isNews = template && !(id && (await hasRead(call.knownFiles, folder, id)));
  return {
    paths: [path],
    knows: isNews ? "the origin" : "the text",
    result: lines.filter(Boolean).join("\n"),
  };
}
