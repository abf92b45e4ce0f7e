import { z } from "zod";
import { isRecord } from "#bridge/shared/json.ts";
import { isTypedText } from "../embedded/input.ts";
import { asText, type OperationArgs } from "../vocabulary.ts";

export interface RecipeStep {
  tool: string;
  args: OperationArgs;
  /** Marks what was clicked or filled in. */
  element?: string | undefined;
  /** The name of what was clicked or filled in. */
  field?: string | undefined;
}

const placeholder = /\{\{([a-z]\w*)\}\}/gi;
const onlyPlaceholder = /^\{\{([a-z]\w*)\}\}$/i;

const noStep = { tool: "", args: {} };
const stepSchema = z
  .object({
    tool: z.string().catch(""),
    args: z.record(z.string(), z.unknown()).catch({}),
    element: z.string().optional().catch(undefined),
    field: z.string().optional().catch(undefined),
  })
  .catch(noStep);

/** A broken step keeps its place, so that a replay stops there. */
export function readRecipeSteps(steps: unknown[]): RecipeStep[] {
  return steps.map((step) => stepSchema.parse(step));
}

/** Turns what was typed and searched for, also as a number, into placeholders, which also keeps passwords out. */
export function parameterizeRecipeSteps(steps: RecipeStep[]): RecipeStep[] {
  let inputs = 0;
  return steps.map((step) => {
    const { tool, args } = step;
    const typed = typedArgument(tool, args);
    if (typed) return { ...step, args: { ...args, [typed]: `{{input_${++inputs}}}` } };
    if (tool === "search_google" && asText(args.query) !== "")
      return { tool, args: { ...args, query: "{{query}}" } };
    return step;
  });
}

/** Models type into fields in two ways, and into dialogs. */
function typedArgument(tool: string, { text, keys }: OperationArgs): "text" | "keys" | undefined {
  const takesText = tool === "input_text" || tool === "answer_dialog";
  // An empty one only clears the field.
  if (takesText && asText(text) !== "") return "text";
  const isTyped = isTypedText(asText(keys)) || /^[\p{L}\p{N}]$/u.test(asText(keys));
  return tool === "send_keys" && isTyped ? "keys" : undefined;
}

/** The placeholders that make up a whole text, in the order of their first appearance. */
export function extractRecipeVariables(steps: RecipeStep[]): string[] {
  const names = steps
    .flatMap(({ args }) => textsIn(args))
    .flatMap((text) => onlyPlaceholder.exec(text)?.[1] ?? []);
  return [...new Set(names)];
}

/** For which field each variable is, as far as that had a name. */
export const fieldsOfVariables = (steps: RecipeStep[]): Record<string, string> =>
  Object.fromEntries(
    steps.flatMap((step) =>
      step.field ? extractRecipeVariables([step]).map((name) => [name, step.field ?? ""]) : [],
    ),
  );

/** The names tell little, and under a wrong one a form would go out empty. */
export const findMissingVariables = (steps: RecipeStep[], given: OperationArgs): string[] =>
  extractRecipeVariables(steps).filter((name) => asText(given[name]).trim() === "");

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
