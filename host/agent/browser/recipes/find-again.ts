// A replay opens the pages of its recipe and fills in their fields. The rest was right for the former task, and may
// order the wrong thing in this one, so the model does that itself.
import { createHash } from "node:crypto";
import { z } from "zod";
import { asText, type OperationArgs } from "../vocabulary.ts";
import type { RecipeStep } from "./steps.ts";

/** From the reading of a page. */
const readingSchema = z.object({
  elements: z.array(
    z.object({
      index: z.number(),
      tag: z.string(),
      /** Of a field, its name and what it holds, as in "Name: Ada". */
      text: z.string(),
      /** The user's own browser does not tell. */
      field: z.string().optional(),
    }),
  ),
});

/** What an agent has before it, by its number. */
export type MarkedElements = ReadonlyMap<number, Pick<RecipeStep, "element" | "field">>;

/** Tells whether two names are the same, and keeps none: it may hold what the user has written. */
const markOf = (tag: string, name: string): string =>
  // Nothing tells one without a name from any other.
  name.trim() && createHash("sha256").update(`${tag} ${name}`).digest("hex").slice(0, 16);

const longestField = 80;

/** Undefined for what is no reading of a page. */
export function markElements(reading: unknown): MarkedElements | undefined {
  const elements = readingSchema.safeParse(reading).data?.elements;
  return (
    elements &&
    new Map(
      elements.map(({ index, tag, text, ...named }) => {
        const element = markOf(tag, named.field ?? text.split(": ", 1).join());
        const field = named.field ?? (tag === "a" || tag === "button" ? text : "");
        return [index, { element, ...(field && { field: field.slice(0, longestField) }) }];
      }),
    )
  );
}

/** Adds what the step presses or fills in, by which a replay finds a field again and tells the model of the rest. */
export const withElement = (step: RecipeStep, elements?: MarkedElements): RecipeStep => ({
  ...step,
  ...("index" in step.args && elements?.get(Number(step.args.index))),
});

/** On the next visit there may be more above a field, and its number belongs to another. */
export function findAgain(
  { tool, args, element }: RecipeStep,
  elements: MarkedElements = new Map(),
): OperationArgs {
  if (tool !== "input_text") return args;
  const found = [...elements.keys()].filter(
    (index) => element && elements.get(index)?.element === element,
  );
  if (found.length === 1) return { ...args, index: found[0] };
  throw new Error("The field that the recipe fills in next was not found on this page.");
}

const actions = new Set(
  "click_element send_keys select_dropdown_option answer_dialog execute_js switch_tab close_tab".split(
    " ",
  ),
);

/** What stands behind the ? or # of an address is mostly a choice, too, such as a day. */
const isLeft = ({ tool, args }: RecipeStep) => actions.has(tool) || /[?#]/.test(asText(args.url));

/** The steps that a replay repeats, before the first that is left to the model. */
export function findRepeated(steps: RecipeStep[]): RecipeStep[] {
  const end = steps.findIndex(isLeft);
  return end === -1 ? steps : steps.slice(0, end);
}

export const leftNote =
  "The steps left are those of the former task. Do them yourself, as this task needs them.";

/** A line for each. The numbers of the elements were those of the former page. */
export const describeSteps = (steps: RecipeStep[]): string =>
  steps
    .map(({ tool, args, field = "" }) =>
      [tool, ...Object.values({ ...args, index: "" }).map(asText), field && `(${field})`]
        .filter(Boolean)
        .join(" "),
    )
    .join("\n");
