/*
 * Builds the priority choices from the schema's own options, in their order, so each value there
 * needs a text in priorityTexts.
 */
import { plannerTaskPrioritySchema } from "#bridge/contracts/planner.ts";
import type { Translate } from "#ui/base/translations/text-keys.ts";
import { priorityTexts } from "./board.ts";

export const priorityOptions = (t: Translate<"home">) =>
  plannerTaskPrioritySchema.options.map((value) => ({ value, label: t(priorityTexts[value]) }));
