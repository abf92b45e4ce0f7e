/*
 * Gathers what the events of one session tell and turns it into the subtask's result. The runner
 * passes events to `record` in the order they arrive, reads the step count and the flags in
 * between, and asks for the result once the session is over. Texts and tool actions are kept under
 * their ordinals and ids, so that several events can fill in one entry.
 */
import { z } from "zod";
import {
  joinTexts,
  maxKeptActions,
  previewOf,
  type SubAgentAction,
  type SubtaskResult,
} from "../subtask.ts";
import type { OpenCodeEvent } from "./module.ts";

const textPartSchema = z.object({ text: z.string() });

/** What the events of one session have told so far. */
export class SessionLog {
  steps = 0;
  /**
   * `undefined` alone means that nothing failed; the runner treats even an empty message as a
   * failure.
   */
  failure: string | undefined;
  /** A tool has run or the user has refused one: running the subtask again would repeat that. */
  hasConsequences = false;
  readonly #texts = new Map<number, string>();
  /**
   * A map keeps the order of insertion, so actions are listed by the first event of each.
   */
  readonly #actions = new Map<string, SubAgentAction>();
  readonly #tokens = { inputTokens: 0, outputTokens: 0 };

  record({ type, data }: OpenCodeEvent): void {
    if ("executed" in data && data.executed) this.hasConsequences = true;
    switch (type) {
      case "session.text.delta":
        this.#texts.set(data.ordinal, (this.#texts.get(data.ordinal) ?? "") + data.delta);
        break;
      case "session.text.ended":
        // Replaces the deltas instead of adding to them: "He" and "llo" followed by an ended
        // "Hello" give "Hello" once.
        this.#texts.set(data.ordinal, data.text);
        break;
      case "session.tool.input.started":
        this.#action(data.id).tool = data.name;
        break;
      case "session.tool.called":
        this.#action(data.id).input = data.input;
        break;
      case "session.tool.success":
        this.#action(data.id).outputPreview = previewOfContent(data.content);
        break;
      case "session.tool.failed":
        // A failed tool may bring no content, and then its error is shown.
        this.#action(data.id).outputPreview = previewOfContent(data.content ?? data.error);
        break;
      case "session.step.ended":
        this.steps++;
        this.#tokens.inputTokens += data.tokens.input;
        this.#tokens.outputTokens += data.tokens.output;
        break;
      case "session.execution.failed":
        this.failure = previewOfContent(data.error);
        break;
    }
  }

  toolOf(id: string): string {
    return this.#action(id).tool;
  }

  /** `reachedLimit` is the step limit, if that is what ended the session. */
  toResult(reachedLimit: number | undefined): SubtaskResult {
    // Compared as numbers, so ordinal 10 comes after 2.
    const text = joinTexts([...this.#texts].toSorted(([a], [b]) => a - b).map(([, part]) => part));
    const actionsTaken = [...this.#actions.values()].slice(-maxKeptActions);
    const ending = text
      ? "Subtask completed successfully with the OpenCode runtime."
      : "OpenCode completed without a final text summary.";
    // Without any text even a session that succeeded is only partial, and the list of actions
    // stands in for the text.
    return {
      status: text && !reachedLimit ? "complete" : "partial",
      text: text || listActions(actionsTaken),
      notes: reachedLimit ? `OpenCode reached the ${reachedLimit}-step limit.` : ending,
      ...this.#tokens,
      actionsTaken,
    };
  }

  /**
   * Makes the entry at the first event of an id, whichever that is, so a success without a start
   * is listed as `unknown`. Callers change the stored object itself.
   */
  #action(id: string): SubAgentAction {
    const action = this.#actions.get(id) ?? { tool: "unknown", input: {} };
    this.#actions.set(id, action);
    return action;
  }
}

function previewOfContent(content: unknown): string {
  if (content instanceof Error) return previewOf(content.message);
  if (!Array.isArray(content)) return previewOf(content);
  // A part without a `text` string is kept as JSON rather than dropped.
  const texts = content.map(
    (part) => textPartSchema.safeParse(part).data?.text ?? JSON.stringify(part),
  );
  return previewOf(texts.join("\n"));
}

function listActions(actions: SubAgentAction[]): string {
  if (actions.length === 0) return "No outputs.";
  const lines = actions.map(
    ({ tool, outputPreview }, index) => `${index + 1}. ${tool}: ${outputPreview || "completed"}`,
  );
  return ["OpenCode completed these tool actions:", ...lines].join("\n");
}
