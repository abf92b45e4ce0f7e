import { isRecord } from "#bridge/shared/json.ts";
import { markElements, type MarkedElements, withElement } from "../recipes/find-again.ts";
import type { RecipeStep } from "../recipes/steps.ts";
import { saveFinishedTask } from "../recipes/store.ts";
import { asText } from "../vocabulary.ts";

const mostSteps = 50;

/** The steps of one MCP session's task in progress. A task with too many makes no recipe. */
export class TaskRecording {
  #steps: RecipeStep[] = [];
  #hasOverflowed = false;
  #lastHost = "";
  /** What the latest reading of a page has numbered. */
  elements: MarkedElements | undefined;

  add(step: RecipeStep, result: unknown): void {
    const url = asText(step.args.url) || (isRecord(result) ? asText(result.url) : "");
    this.#lastHost = URL.parse(url)?.hostname || this.#lastHost;
    if (this.#steps.length < mostSteps) this.#steps.push(withElement(step, this.elements));
    else this.#hasOverflowed = true;
    if (step.tool === "read_page") this.elements = markElements(result);
  }

  /** Returns the fingerprint, if there was something to save. */
  save(instruction: string, domain = this.#lastHost): string | undefined {
    if (this.#hasOverflowed || !domain) return undefined;
    return saveFinishedTask({ instruction, domain, steps: this.#steps });
  }

  clear(): void {
    this.#steps = [];
    this.#hasOverflowed = false;
  }
}
