import { createHash } from "node:crypto";
import { z } from "zod";
import { isRecord } from "#bridge/shared/json.ts";
import { isTypedText } from "../embedded/input.ts";
import { asText, type OperationArgs } from "../vocabulary.ts";

export interface RecipeStep {
  tool: string;
  args: OperationArgs;
  /** What was clicked or filled in, as `markOf` of it. */
  element?: string | undefined;
}

/** Is in the mark of a checkbox, of a radio button, and of an item of a list. */
const choiceSign = "?";

/** From the reading of a page. */
interface NumberedElement {
  tag: string;
  /** Of a field, its name and what it holds, as in "Name: Ada". */
  text: string;
  isChoice: boolean;
}

/** Tells whether two labels are the same, and keeps none: it may hold what the user has written. */
export function markOf({ tag, text, isChoice }: NumberedElement): string {
  const label = tag === "input" || tag === "textarea" ? text.split(": ", 1).join() : text;
  const mark = createHash("sha256").update(label).digest("hex").slice(0, 16);
  return isChoice ? mark + choiceSign : mark;
}

/** What was right for one person may be wrong for the next, and no variable tells of it. */
export function assertRepeatable({ tool, element }: RecipeStep): void {
  if (["select_dropdown_option", "execute_js"].includes(tool) || element?.includes(choiceSign))
    throw new Error(
      "A recipe repeats no choices or scripts. Read the page, and make those of this task.",
    );
}

const placeholder = /\{\{([a-z]\w*)\}\}/gi;
const onlyPlaceholder = /^\{\{([a-z]\w*)\}\}$/i;

const noStep = { tool: "", args: {} };
const stepSchema = z
  .object({
    tool: z.string().catch(""),
    args: z.record(z.string(), z.unknown()).catch({}),
    element: z.string().optional().catch(undefined),
  })
  .catch(noStep);

/** A broken step keeps its place, so that a replay stops there. */
export function readRecipeSteps(steps: unknown[]): RecipeStep[] {
  return steps.map((step) => stepSchema.parse(step));
}

/** Turns what was typed and searched for into placeholders, which also keeps passwords out. */
export function parameterizeRecipeSteps(steps: RecipeStep[]): RecipeStep[] {
  let inputs = 0;
  return steps.map((step) => {
    const { tool, args } = step;
    const typed = typedArgument(tool, args);
    if (typed) return { ...step, args: { ...args, [typed]: `{{input_${++inputs}}}` } };
    if (tool === "search_google" && typeof args.query === "string")
      return { tool, args: { ...args, query: "{{query}}" } };
    return step;
  });
}

/** Models type into fields in two ways, and into dialogs, and write a PIN as a number. */
function typedArgument(tool: string, { text, keys }: OperationArgs): "text" | "keys" | undefined {
  const takesText = tool === "input_text" || tool === "answer_dialog";
  if (takesText && ["string", "number"].includes(typeof text)) return "text";
  return tool === "send_keys" && isTypedText(asText(keys)) ? "keys" : undefined;
}

/** The placeholders that make up a whole text, in the order of their first appearance. */
export function extractRecipeVariables(steps: RecipeStep[]): string[] {
  const names = steps
    .flatMap(({ args }) => textsIn(args))
    .flatMap((text) => onlyPlaceholder.exec(text)?.[1] ?? []);
  return [...new Set(names)];
}

/** A placeholder without a value becomes the empty text. */
export function fillRecipeVariables(steps: RecipeStep[], variables: OperationArgs): RecipeStep[] {
  const values = new Map(Object.entries(variables));
  const fill = (value: unknown): unknown => {
    if (typeof value === "string")
      return value.replaceAll(placeholder, (_whole, name: string) => asText(values.get(name)));
    if (Array.isArray(value)) return value.map(fill);
    return isRecord(value) ? fillRecord(value) : value;
  };
  const fillRecord = (record: OperationArgs) =>
    Object.fromEntries(Object.entries(record).map(([key, value]) => [key, fill(value)]));
  return steps.map((step) => ({ ...step, args: fillRecord(step.args) }));
}

function textsIn(value: unknown): string[] {
  if (typeof value === "string") return [value];
  return typeof value === "object" && value !== null ? Object.values(value).flatMap(textsIn) : [];
}
