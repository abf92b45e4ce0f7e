// A replay presses and fills in only what its recipe did, wherever that is now.
import { createHash } from "node:crypto";
import { z } from "zod";
import { isTypedText } from "../embedded/input.ts";
import { asText, type OperationArgs } from "../vocabulary.ts";
import type { RecipeStep } from "./steps.ts";

/** Is in the mark of a checkbox, of a radio button, of an item of a list and of a day. */
const choiceSign = "?";

/** From the reading of a page. */
const readingSchema = z.object({
  elements: z.array(
    z.object({
      index: z.number(),
      tag: z.string(),
      /** Of a field, its name and what it holds, as in "Name: Ada". */
      text: z.string(),
      /** The user's own browser does not tell. */
      isChoice: z.boolean().optional(),
      field: z.string().optional(),
    }),
  ),
});

/** What an agent has before it, by its number. */
export type MarkedElements = ReadonlyMap<number, Pick<RecipeStep, "element" | "field">>;

/** Tells whether two labels are the same, and keeps none: it may hold what the user has written. */
function markOf(tag: string, text: string, isChoice: boolean): string {
  const label = tag === "input" || tag === "textarea" ? text.split(": ", 1).join() : text;
  // Nothing tells one without a label from any other.
  if (!label.trim()) return "";
  const mark = createHash("sha256").update(`${tag} ${label}`).digest("hex").slice(0, 16);
  return isChoice ? mark + choiceSign : mark;
}

const longestField = 80;

/** Undefined for what is no reading of a page. */
export function markElements(reading: unknown): MarkedElements | undefined {
  const elements = readingSchema.safeParse(reading).data?.elements;
  return (
    elements &&
    new Map(
      elements.map(({ index, tag, text, isChoice = tag === "input", ...named }) => {
        const field = named.field ?? (tag === "a" || tag === "button" ? text : "");
        const element = markOf(tag, text, isChoice);
        return [index, { element, ...(field && { field: field.slice(0, longestField) }) }];
      }),
    )
  );
}

const dialogIndex = -1;

/** As long as it is open, it is all that an agent has before it. */
export const markDialog = (message: string): MarkedElements =>
  new Map([[dialogIndex, { element: markOf("dialog", message, false) }]]);

const usesElement = new Set(["click_element", "input_text", "answer_dialog"]);
const indexOf = ({ tool, args }: RecipeStep) =>
  tool === "answer_dialog" ? dialogIndex : Number(args.index);

/** Adds what the step presses or fills in, by which a replay finds it again. */
export function withElement(step: RecipeStep, elements?: MarkedElements): RecipeStep {
  return { ...step, ...(usesElement.has(step.tool) && elements?.get(indexOf(step))) };
}

/**
 * The arguments for what is there now. On the next visit there may be more above an element, and its number belongs to
 * another. On another page of the site, that may be the button that cancels what this one has ordered.
 */
export function findAgain(
  step: RecipeStep,
  { args }: RecipeStep,
  elements: MarkedElements = new Map(),
): OperationArgs {
  assertRepeatable(step);
  if (!usesElement.has(step.tool)) return args;
  const { element } = step;
  const found = element
    ? [...elements.keys()].filter((index) => elements.get(index)?.element === element)
    : [];
  if (found.includes(indexOf(step))) return args;
  if (found.length === 1) return { ...args, index: found[0] };
  throw new Error(
    "What the recipe uses next is not on this page, or reads otherwise now. Go on with read_page.",
  );
}

/** These choose nothing, and leave the focus where it is. */
const plainKey =
  /^(?:enter|return|esc|escape|backspace|del|delete|page ?up|page ?down|(?:control|ctrl|meta|cmd|command) ?\+ ?a)$/i;

const day = /\d[-/.]\d\d?[-/.]\d/;
const searchField = /^[qk]$|query|search|keyword|term/i;

/** A day, and in a query what is searched for, a number or several words, as in `?q=tea` and `?guests=4`. */
function hasValues({ pathname, searchParams, hash, origin }: URL): boolean {
  const isValue = ([name, value]: [string, string]) =>
    name !== "page" && (searchField.test(name) || /[\d\s@]/.test(value || name));
  // Some sites have the whole address of a page there.
  const inner = hash ? URL.parse(hash.slice(1), origin) : null;
  return (
    day.test(pathname) || [...searchParams].some(isValue) || (inner !== null && hasValues(inner))
  );
}

/** What each replay opens and presses, whoever that is for. */
export const sameEachTime = (steps: RecipeStep[]): string[] =>
  steps.flatMap(({ tool, args, field }) => {
    const url = URL.parse(asText(args.url));
    if (url) return hasValues(url) ? [] : url.href;
    return (tool === "click_element" && field) || [];
  });

/** What was right for one person may be wrong for the next, and no variable tells of it. */
function assertRepeatable({ tool, args, element }: RecipeStep): void {
  const url = URL.parse(asText(args.url));
  if (url && hasValues(url))
    throw new Error(
      `The recipe opened ${url.href} for its former task. Open the address for this one, and go on from there.`,
    );
  const keys = asText(args.keys);
  if (
    ["select_dropdown_option", "execute_js"].includes(tool) ||
    (tool === "click_element" && element?.includes(choiceSign)) ||
    (tool === "send_keys" && !isTypedText(keys) && !plainKey.test(keys.trim()))
  )
    throw new Error(
      "A recipe repeats no choices or scripts. Read the page, and make those of this task.",
    );
}

/** Else a recipe would begin in the middle, and send a form without what was filled in before. */
export const opensPage = ({ tool }: RecipeStep): boolean =>
  ["go_to_url", "open_tab", "search_google"].includes(tool);
