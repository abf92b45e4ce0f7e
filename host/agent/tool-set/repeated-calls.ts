import { createHash } from "node:crypto";
import { type ToolEffect, toolEffects } from "./tool.ts";

const maxEqualCalls = 3;

interface Call {
  name: string;
  effect: ToolEffect;
  /** The input as JSON. */
  args: string;
  /** A digest; undefined while the call runs. */
  result?: string;
}

const isEqual = (a: Call, b: Call) => a.name === b.name && a.args === b.args;
const rankOf = ({ effect }: Call) => toolEffects.indexOf(effect);

/** Finds a model that repeats itself without getting anywhere. One for each turn or sub-agent run. */
export class RepeatedCalls {
  #recent: Call[] = [];
  /** Each change with its result: to do and undo the same thing for ever is no progress. */
  readonly #changes = new Set<string>();
  readonly #remembered: number;

  constructor({ remembered = Infinity } = {}) {
    this.#remembered = remembered;
  }

  /**
   * Undefined when the call has been made often enough. To be called before the first wait, so that
   * the calls of one step see each other; what it returns takes the call's result.
   */
  begin(name: string, input: unknown, effect: ToolEffect): ((result: unknown) => void) | undefined {
    const call: Call = { name, effect, args: JSON.stringify(input) };
    const equal = this.#recent.filter((other) => isEqual(other, call));
    const latest = equal.findLast(({ result }) => result !== undefined)?.result;
    // A call that brings something new each time, such as the state of a build, is no loop.
    const fruitless = equal.filter(({ result }) => result === undefined || result === latest);
    if (fruitless.length >= maxEqualCalls) return undefined;
    this.#recent = [...this.#recent, call].slice(-this.#remembered);
    return (result) => this.#end(call, result);
  }

  #end(call: Call, result: unknown): void {
    call.result = createHash("sha256")
      .update(JSON.stringify(result) ?? "")
      .digest("base64");
    const forget = (isForgotten: (other: Call) => boolean) => {
      this.#recent = this.#recent.filter((other) => isEqual(other, call) || !isForgotten(other));
    };
    // Reading a web page again after another step in the browser is no repetition.
    if (call.name === "browser_automation") forget(({ name }) => name === call.name);
    if (call.effect === "reads") return;
    // Nor is reading anything after a change, or restarting the app after an edit.
    forget((other) => rankOf(other) < rankOf(call));
    // Nor is running the same tests after another edit.
    const change = JSON.stringify(call);
    if (!this.#changes.has(change)) forget(() => true);
    this.#changes.add(change);
  }
}
