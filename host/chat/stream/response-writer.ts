import type { TextStreamPart, ToolSet } from "ai";
import { decodeXmlAttribute, escapeXmlAttribute } from "#bridge/shared/escaping.ts";
import { escapeVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { toolOutputOf } from "#host/models/text-stream.ts";
import { ModelMarkup } from "../response-tags/model-markup.ts";
import { sanitizeMcpResult } from "../tool-results/sanitize-mcp-result.ts";
import type { CallFailure } from "./agent-tools.ts";
import { maxShare, type StreamedAnswer } from "./streamed-answer.ts";

export type ModelStreamPart = TextStreamPart<ToolSet>;

type WrittenAnswer = Pick<StreamedAnswer, "append" | "replaceEnd" | "rewrite" | "text">;

/** Stands in the tag of a call until the call begins. Answers of earlier versions tell of no beginning. */
const notBegun = ' not-begun="true"';

/** Takes that out of the tags of these calls. */
export const tellBegun = (text: string, begunCalls: ReadonlySet<string>): string =>
  text.replaceAll(
    /(<velkrin-studio-mcp-tool-call [^>]*call-id="([^"]*)") not-begun="true"/g,
    (tag, opening: string, id: string) => (begunCalls.has(decodeXmlAttribute(id)) ? opening : tag),
  );

/** Writes the parts of the model's stream into the answer, as text and response tags. */
export class ResponseWriter {
  readonly markup: ModelMarkup;
  readonly #answer: WrittenAnswer;
  readonly #failures = new Map<string, CallFailure>();
  #isReasoning = false;
  #beginsParagraph = false;
  /** Calls without a result. */
  readonly #openCalls = new Set<string>();
  /** Calls that have begun before they were read. */
  readonly #begunCalls = new Set<string>();
  /** Calls that have begun, while their tags may still say that they have not. */
  readonly #untoldCalls = new Set<string>();
  #update: NodeJS.Timeout | undefined;
  #nextUpdateAt = 0;
  #heldTags = "";

  constructor(answer: WrittenAnswer, options?: ConstructorParameters<typeof ModelMarkup>[1]) {
    this.#answer = answer;
    this.markup = new ModelMarkup(answer, options);
  }

  write(part: ModelStreamPart): void {
    if (part.type === "reasoning-delta") this.#writeReasoning(part.text);
    else if (part.type === "text-delta") this.#writeText(part.text);
    else if (part.type === "text-end") this.#beginsParagraph = !this.markup.isCut;
    else if (part.type === "tool-call") {
      this.#openCalls.add(part.toolCallId);
      const mark = this.#begunCalls.delete(part.toolCallId) ? "" : notBegun;
      const attributes = formatAttributes(toolAttributes(part)) + mark;
      const tag = `<velkrin-studio-mcp-tool-call${attributes}>\n${formatInput(part)}`;
      this.#writeTags(tag + this.#takeHeldTags());
    } else if (part.type === "tool-result" || part.type === "tool-error") {
      this.#openCalls.delete(part.toolCallId);
      // Forgotten at once: some providers use an id again in the next step.
      const failure = part.type === "tool-error" ? {} : this.#failures.get(part.toolCallId);
      this.#failures.delete(part.toolCallId);
      this.#writeTags(formatToolResult(part, failure));
    }
  }

  /** For a tool's own tag. A tool may run before its call was read; the tag still follows it. */
  writeTag(tag: string): void {
    this.#heldTags += `${tag}\n`;
    if (this.#openCalls.size > 0) this.#writeTags(this.#takeHeldTags());
  }

  /** In a long answer of many calls, their tags tell it a little later. */
  markBegun(toolCallId: string): void {
    const hasTag = this.#openCalls.has(toolCallId);
    (hasTag ? this.#untoldCalls : this.#begunCalls).add(toolCallId);
    const waitMs = Math.max(0, this.#nextUpdateAt - performance.now());
    this.#update ??= setTimeout(() => this.#updateTags(), waitMs);
  }

  #updateTags(): void {
    clearTimeout(this.#update);
    this.#update = undefined;
    if (this.#untoldCalls.size === 0) return;
    const started = performance.now();
    this.#answer.rewrite(tellBegun(this.#answer.text, this.#untoldCalls));
    this.#untoldCalls.clear();
    const now = performance.now();
    this.#nextUpdateAt = now + (now - started) / maxShare;
  }

  /** For a tool that returns its failure as a result. Call it before the tool returns. */
  markFailed(toolCallId: string, reason: CallFailure): void {
    this.#failures.set(toolCallId, reason);
  }

  /** The stream of one model call is over. */
  end(): void {
    this.#updateTags();
    this.#openCalls.clear();
    this.#begunCalls.clear();
    this.#endReasoning();
    this.markup.pause();
    this.#writeTags(this.#takeHeldTags());
  }

  #writeReasoning(text: string): void {
    // Thoughts would become part of the file.
    if (this.markup.isCut) return;
    if (!this.#isReasoning) {
      this.markup.pause();
      this.#answer.append("<think>");
    }
    this.#isReasoning = true;
    this.#answer.append(escapeVelkrinTags(text));
  }

  #endReasoning(): void {
    if (this.#isReasoning) this.#answer.append("</think>");
    this.#isReasoning = false;
    this.#beginsParagraph = false;
  }

  #writeText(text: string): void {
    const isNewParagraph = this.#beginsParagraph && !this.#isReasoning;
    this.#endReasoning();
    this.markup.write(isNewParagraph ? `\n\n${text}` : text);
  }

  /** Written by the host, so not read as the model's own words. */
  #writeTags(tags: string): void {
    if (tags === "") return;
    this.#endReasoning();
    this.markup.interrupt();
    this.#answer.append(tags);
  }

  #takeHeldTags(): string {
    const tags = this.#heldTags;
    this.#heldTags = "";
    return tags;
  }
}

type PartOf<Type> = Extract<ModelStreamPart, { type: Type }>;

const formatAttributes = (attributes: Record<string, string>) =>
  Object.entries(attributes)
    .map(([name, value]) => ` ${name}="${escapeXmlAttribute(value)}"`)
    .join("");

/** The input stays readable JSON, so it is not escaped like the body of other tags. */
const formatInput = ({ input }: PartOf<"tool-call">) =>
  `${escapeVelkrinTags(JSON.stringify(input ?? {}))}\n</velkrin-studio-mcp-tool-call>\n`;

function formatToolResult(
  part: PartOf<"tool-result" | "tool-error">,
  failure: CallFailure | undefined,
): string {
  const { serialized } = sanitizeMcpResult(toolOutputOf(part));
  const attributes = {
    ...toolAttributes(part),
    "is-error": failure && !failure.wasSkipped ? "true" : undefined,
    "was-refused": failure?.wasSkipped && "true",
    "exit-code": failure?.exitCode?.toString(),
  };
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
