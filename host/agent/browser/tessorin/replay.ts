/*
 * Runs a list of steps in order through a callback and stops at the first that fails. The list
 * comes from a stored recipe, looked up by fingerprint and filled with the given variables, or
 * straight from the parameters. Problems with the input and failed steps come back as a result
 * with `completed: false` and an error text. For a stored recipe, the result also describes the
 * steps that were not carried out.
 */
import { errorMessage } from "#bridge/shared/errors.ts";
import { isRecord } from "#bridge/shared/json.ts";
import {
  describeSteps,
  findAgain,
  findRepeated,
  leftNote,
  type MarkedElements,
} from "../recipes/find-again.ts";
import {
  extractRecipeVariables,
  fillRecipeVariables,
  findMissingVariables,
  readRecipeSteps,
  type RecipeStep,
} from "../recipes/steps.ts";
import { getRecipeByFingerprint, recordRecipeOutcome } from "../recipes/store.ts";
import { asText, type OperationArgs } from "../vocabulary.ts";
import { isTessorinTool } from "./tools.ts";

type RunStep = (step: RecipeStep) => Promise<unknown>;

interface Replay {
  completed: boolean;
  results?: (RecipeStep & { result: unknown })[];
  /**
   * Counts from zero, so it equals the number of results before the failure.
   */
  failedAtStep?: number;
  error?: string;
  note?: string;
  stepsLeft?: string;
  variables?: string[];
}

/** Replays a saved recipe, whose outcome is counted, or else the given steps. */
export async function runTessorinRecipe(
  params: OperationArgs,
  runStep: RunStep,
  elements: () => MarkedElements | undefined,
): Promise<Replay> {
  const fingerprint = asText(params.fingerprint);
  // A fingerprint takes precedence: `steps` is looked at only without one, and such a run is not
  // counted as an outcome.
  if (!fingerprint) {
    return Array.isArray(params.steps) && params.steps.length > 0
      ? replayRecipeSteps(readRecipeSteps(params.steps), runStep)
      : { completed: false, error: "Provide either `fingerprint` or `steps`" };
  }

  const recipe = getRecipeByFingerprint(fingerprint);
  if (!recipe) return { completed: false, error: `No recipe found for fingerprint ${fingerprint}` };
  const given = isRecord(params.variables) ? params.variables : {};
  const missing = findMissingVariables(recipe.steps, given);
  // Returns before any step has run, so a call with missing variables doesn't count against the
  // recipe.
  if (missing.length > 0)
    return {
      completed: false,
      error: `Missing recipe variables: ${missing.join(", ")}`,
      variables: extractRecipeVariables(recipe.steps),
    };

  const steps = fillRecipeVariables(recipe.steps, given);
  // `elements` is called anew for each step, because a `read_page` along the way renumbers the
  // page. `findAgain` runs inside the callback, so if it throws, that step is reported as failed.
  const replay = await replayRecipeSteps(findRepeated(steps), (step) =>
    runStep({ ...step, args: findAgain(step, elements()) }),
  );
  recordRecipeOutcome(fingerprint, replay.completed);
  // Suppose a recipe has 5 steps and `findRepeated` returns 3. If all 3 succeed, the outcome is
  // recorded as a success, yet the caller gets `completed: false` with the last 2 described. If
  // the third fails, there are 2 results and the rest starts with the failed step.
  const rest = steps.slice(replay.results.length);
  return rest.length > 0
    ? { ...replay, completed: false, note: leftNote, stepsLeft: describeSteps(rest) }
    : replay;
}

async function replayRecipeSteps(steps: RecipeStep[], runStep: RunStep) {
  const results: NonNullable<Replay["results"]> = [];
  for (const [place, step] of steps.entries()) {
    try {
      // The two recipe tools are answered by the tool server itself and not by the extension, so
      // they can't be steps. The throw lands in the catch below and is reported like any other
      // failed step.
      if (!isTessorinTool(step.tool) || step.tool === "run_recipe" || step.tool === "find_recipe")
        throw new Error(`Invalid step tool: ${step.tool}`);
      results.push({ ...step, result: await runStep(step) });
    } catch (error) {
      return {
        completed: false,
        results,
        failedAtStep: place,
        error: errorMessage(error),
      };
    }
  }
  return { completed: true, results };
}
