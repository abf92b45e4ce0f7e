// What the create and edit tools of the three formats have in common.
import type { z } from "zod";
import type { OfficeKind } from "#host/office/documents/codec/index.ts";
import type { ColorChoice } from "#host/office/documents/model/color-schemes.ts";
import {
  describeLeftovers,
  instantiateOfficeTemplate,
} from "#host/office/documents/templates/instantiate.ts";
import { toPlaceholderValues } from "#host/office/documents/templates/placeholders.ts";
import type { OfficeTemplate } from "#host/office/documents/templates/template.ts";
import { type AgentTool, defineTool, type ToolCall } from "../../tool-set/tool.ts";
import { changeFiles } from "../files/change-files.ts";
import {
  announceOfficeFile,
  patchOfficeFile,
  withOfficeExtension,
  writeOfficeFile,
} from "./office-files.ts";

interface FileInput extends ColorChoice {
  filename: string;
  template?: string;
  values?: Record<string, unknown>;
  title?: string;
}

export interface OfficeFormat<Input, Change = never> {
  kind: OfficeKind;
  /** As in the names of the tools. */
  noun: "document" | "spreadsheet" | "presentation";
  hasContent(input: Input): boolean;
  /** Generates a file from the content in the input, with a remark for the model. */
  generate(input: Input): Promise<{ bytes: Uint8Array; remark?: string }>;
  /** Makes single changes, and leaves all else in the file as it is. */
  change(bytes: Uint8Array, changes: Change[], isSealed: boolean): Promise<Uint8Array>;
}

interface ToolTexts<Input> {
  summary: string;
  description: string;
  input: z.ZodType<Input>;
}

/** Their schemas and results are large, so only sub-agents with such work get them. */
export const officeTool = {
  offeredTo: ["editor"],
  topic: "office",
} satisfies Partial<AgentTool>;

/** The catalogue is built when it is first needed. */
export const loadTemplates = () => import("#host/office/documents/templates/registry.ts");

const refuse = (result: string) => ({ paths: [], result });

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
        const { describeReplacement, resolveOfficeTemplate } = await loadTemplates();
        const template = usesTemplate(input)
          ? resolveOfficeTemplate(format.kind, input.template)
          : undefined;
        if (!template && !input.title && !format.hasContent(input))
          return refuse("Nothing was written: pass a template or the content.");
        const note = template && describeReplacement(format.kind, input.template);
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
    scopedPaths: ({ filename }) => [withOfficeExtension(filename, format.kind)],
    failure: () => `Error editing ${format.noun}`,
    run: (input, call) =>
      changeFiles(call, async (folder) => {
        const { changes, template: id } = input;
        if (changes?.length) {
          const name = withOfficeExtension(input.filename, format.kind);
          const path = await patchOfficeFile(folder, name, (bytes, isSealed) =>
            format.change(bytes, changes, isSealed),
          );
          const result = `Edited ${path}\n${announceOfficeFile(call, path)}`;
          return { paths: [path], result };
        }
        if (format.hasContent(input)) return write("Edited", format, { folder, input, call });

        const template = (await loadTemplates()).findOfficeTemplate(format.kind, id);
        if (id && !template) return refuse(`Unknown template: ${id}`);
        if (!template)
          return refuse(
            'Nothing was written: pass "changes", or a template or the full new content to replace the whole file.',
          );
        return write("Edited", format, { folder, input, template, call });
      }),
  });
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
    template?: OfficeTemplate;
    note?: string;
    call: ToolCall;
  },
) {
  const values = toPlaceholderValues(input.values);
  const { bytes, remark = "" } = template
    ? { bytes: await instantiateOfficeTemplate(template, input)(values) }
    : await format.generate(input);
  const name = withOfficeExtension(input.filename, format.kind);
  const path = await writeOfficeFile(folder, name, bytes);
  const leftovers = template && describeLeftovers(template, values);
  const lines = [`${verb} ${path}`, announceOfficeFile(call, path), note, leftovers, remark];
  return { paths: [path], result: lines.filter(Boolean).join("\n") };
}
