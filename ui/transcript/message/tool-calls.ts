import type { CustomTagBlock, MessageBlock } from "#bridge/shared/response-tags/parser.ts";
import type { CallState } from "../cards/frame/card-input.ts";

export interface ToolCall {
  call: CustomTagBlock;
  result?: CustomTagBlock;
}

export const isToolCallBlock = (block: MessageBlock): block is CustomTagBlock =>
  block.kind === "custom-tag" && block.tag === "velkrin-studio-mcp-tool-call";

const isToolResultBlock = (block: MessageBlock): block is CustomTagBlock =>
  block.kind === "custom-tag" && block.tag === "velkrin-studio-mcp-tool-result";

const callIdOf = (block: CustomTagBlock) => block.attributes["call-id"];

/**
 * Gives each call of a message its result. `isPaired` tells the results that show in the card of
 * their call, and so not by themselves.
 */
export function pairToolCalls(blocks: readonly MessageBlock[]) {
  const calls = blocks.filter(isToolCallBlock);
  const callIds = new Set(calls.map(callIdOf).filter(Boolean));
  const isPaired = (block: MessageBlock): block is CustomTagBlock =>
    isToolResultBlock(block) && callIds.has(callIdOf(block));
  const results = new Map(blocks.filter(isPaired).map((result) => [callIdOf(result), result]));
  return {
    calls: calls.map((call): ToolCall => ({ call, result: results.get(callIdOf(call)) })),
    isPaired,
  };
}

/** Null for a call without an id, whose result cannot be known. */
export function toolCallState(
  { call, result }: ToolCall,
  /** The calls that wait for the user. */
  { isStreaming, asking }: { isStreaming: boolean; asking: ReadonlySet<string | undefined> },
): CallState | null {
  const id = callIdOf(call);
  if (!id) return null;
  if (result?.attributes["was-refused"] === "true") return "skipped";
  if (result) return result.attributes["is-error"] === "true" ? "aborted" : "finished";
  const hasBegun = call.attributes["not-begun"] !== "true";
  if (!isStreaming) return hasBegun ? "cut" : "skipped";
  if (asking.has(id)) return "asking";
  return hasBegun ? "pending" : "waiting";
}
