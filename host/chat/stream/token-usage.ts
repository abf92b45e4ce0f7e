import type { TextStreamPart, ToolSet } from "ai";
import { createLogger } from "#host/base/logging.ts";
import { estimateTokens } from "#host/models/limits.ts";
import { updateMessage } from "../records/update-message.ts";

const logger = createLogger("chat_stream_handlers");

export interface TokenCounts {
  inputTokens?: number;
  outputTokens?: number;
}

/** The tokens of all model calls of one turn, with those of its sub-agents. */
export class TokenUsage {
  /** The largest single request, which is what fills the context window. */
  maxTokensUsed: number | undefined;
  #inputTokens = 0;
  #outputTokens = 0;
  #modelCalls = 0;
  /** What the current step has written. One that is cut off never reports its tokens. */
  #unreported = "";

  count(part: TextStreamPart<ToolSet>): void {
    if (part.type === "text-delta" || part.type === "reasoning-delta")
      this.#unreported += part.text;
    if (part.type === "tool-input-delta") this.#unreported += part.delta;
    if (part.type !== "finish-step") return;
    this.#unreported = "";
    const { totalTokens } = part.usage;
    this.#modelCalls += 1;
    this.add(part.usage);
    if (totalTokens !== undefined)
      this.maxTokensUsed = Math.max(this.maxTokensUsed ?? 0, totalTokens);
  }

  /** A failure is only logged. */
  store(messageId: number): void {
    const cutOff = estimateTokens(this.#unreported);
    this.#unreported = "";
    if (this.#modelCalls === 0 && this.#inputTokens === 0 && cutOff === 0) return;
    // Some servers report no usage. Without counts the window estimates them, rather than show 0.
    const wasReported = this.#inputTokens + this.#outputTokens > 0;
    // The window would estimate only the text, and not the files that a cut call was writing.
    const isOutputKnown = wasReported || this.#modelCalls === 0;
    if (isOutputKnown) this.#outputTokens += cutOff;
    try {
      updateMessage(messageId, {
        maxTokensUsed: this.maxTokensUsed,
        ...(wasReported && { inputTokensUsed: this.#inputTokens }),
        ...(isOutputKnown && { outputTokensUsed: this.#outputTokens }),
        modelCallCount: this.#modelCalls,
      });
      logger.info(
        `Token usage for message ${messageId}: total=${this.maxTokensUsed ?? "unknown"}, ` +
          `input=${this.#inputTokens}, output=${this.#outputTokens}, calls=${this.#modelCalls}`,
      );
    } catch (error) {
      logger.error("Failed to save token usage for assistant message", error);
    }
  }

  add({ inputTokens = 0, outputTokens = 0 }: TokenCounts): void {
    this.#inputTokens += inputTokens;
    this.#outputTokens += outputTokens;
  }
}
