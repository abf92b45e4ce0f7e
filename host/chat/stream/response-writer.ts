import type { TextStreamPart, ToolSet } from "ai";
import { errorMessage } from "#bridge/shared/errors.ts";
import { escapeXmlAttribute } from "#bridge/shared/escaping.ts";
import { escapeVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { sanitizeMcpResult } from "../tool-results/sanitize-mcp-result.ts";
import type { StreamedAnswer } from "./streamed-answer.ts";

export type ModelStreamPart = TextStreamPart<ToolSet>;

/** Writes the parts of the model's stream into the answer, as text and response tags. */
export class ResponseWriter {
  readonly #answer: Pick<StreamedAnswer, "append">;
  readonly #failedCallIds = new Set<string>();
  #isReasoning = false;
  #openToolCalls = 0;
  #heldTags = "";

  constructor(answer: Pick<StreamedAnswer, "append">) {
    this.#answer = answer;
  }

  write(part: ModelStreamPart): void {
    if (part.type === "reasoning-delta") {
      this.#answer.append((this.#isReasoning ? "" : "<think>") + escapeVelkrinTags(part.text));
      this.#isReasoning = true;
    } else if (part.type === "text-delta") this.#append(part.text);
    else if (part.type === "tool-call") {
      this.#openToolCalls += 1;
      this.#append(formatToolCall(part) + this.#takeHeldTags());
    } else if (part.type === "tool-result" || part.type === "tool-error") {
      this.#openToolCalls -= 1;
      // Forgotten at once: some providers use an id again in the next step.
      const wasMarked = this.#failedCallIds.delete(part.toolCallId);
      this.#append(formatToolResult(part, wasMarked || part.type === "tool-error"));
    } else if (!part.type.startsWith("reasoning-")) this.#append("");
  }

  /** For a tool's own tag. A tool may run before its call was read; the tag still follows it. */
  writeTag(tag: string): void {
    this.#heldTags += `${tag}\n`;
    if (this.#openToolCalls > 0) this.#append(this.#takeHeldTags());
  }

  /** For a tool that returns its failure as a result. Call it before the tool returns. */
  markFailed(toolCallId: string): void {
    this.#failedCallIds.add(toolCallId);
  }

  /** The stream of one model call is over. */
  end(): void {
    this.#openToolCalls = 0;
    this.#append(this.#takeHeldTags());
  }

  #append(piece: string): void {
    this.#answer.append(this.#isReasoning ? `</think>${piece}` : piece);
    this.#isReasoning = false;
  }

  #takeHeldTags(): string {
    const tags = this.#heldTags;
    this.#heldTags = "";
    return tags;
  }
}

type PartOf<Type> = Extract<ModelStreamPart, { type: Type }>;

/** The input stays readable JSON, so its body is not escaped like that of other tags. */
function formatToolCall(call: PartOf<"tool-call">): string {
  const attributes = Object.entries(toolAttributes(call))
    .map(([name, value]) => ` ${name}="${escapeXmlAttribute(value)}"`)
    .join("");
  const input = escapeVelkrinTags(JSON.stringify(call.input ?? {}));
  return `<velkrin-studio-mcp-tool-call${attributes}>\n${input}\n</velkrin-studio-mcp-tool-call>\n`;
}

function formatToolResult(part: PartOf<"tool-result" | "tool-error">, isError: boolean): string {
  const output = part.type === "tool-error" ? errorMessage(part.error) : part.output;
  const { serialized } = sanitizeMcpResult(output);
  const attributes = { ...toolAttributes(part), "is-error": isError ? "true" : undefined };
  return `${formatResponseTag("mcp-tool-result", attributes, `\n${serialized}\n`)}\n`;
}

function toolAttributes({ toolName, toolCallId }: { toolName: string; toolCallId: string }) {
  const separator = toolName.lastIndexOf("__");
  return {
    server: toolName.slice(0, Math.max(0, separator)),
    tool: separator < 0 ? toolName : toolName.slice(separator + 2),
    "call-id": toolCallId,
  };
}
