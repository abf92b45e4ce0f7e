/*
 * Translates an AI SDK prompt and its tools into the plain objects of Ollama's chat protocol. Each
 * message is split by role into zero or more messages, so tool results that share one SDK message
 * come out separately. Text, pictures and tool calls are picked out of the parts by type, and
 * parts of a kind not handled for that role are dropped without an error.
 */
import type {
  LanguageModelV4CallOptions,
  LanguageModelV4FilePart,
  LanguageModelV4Message,
  LanguageModelV4ToolResultPart,
} from "@ai-sdk/provider";
import { isRecord } from "#bridge/shared/json.ts";

/** A prompt in Ollama's own protocol. */
export const toOllamaMessages = (prompt: readonly LanguageModelV4Message[]): object[] =>
  prompt.flatMap(toMessages);

/**
 * Undefined tools stay undefined, and JSON.stringify then leaves the field out of the request.
 * Tools that are not functions are left out of the list.
 */
export const toOllamaTools = (tools: LanguageModelV4CallOptions["tools"]): object[] | undefined =>
  tools?.flatMap((tool) =>
    tool.type === "function"
      ? {
          type: "function",
          function: {
            name: tool.name,
            description: tool.description,
            parameters: tool.inputSchema,
          },
        }
      : [],
  );

function toMessages(message: LanguageModelV4Message): object[] {
  const { role, content } = message;
  if (role === "system") return [{ role, content }];
  if (role === "user") {
    const images = content.flatMap((part) => (part.type === "file" ? toBase64(part) : []));
    // Several texts of a user are set apart by a blank line; those of the assistant are joined
    // with nothing between, since they may be pieces of one sentence.
    const text = textOf(content, "text", "\n\n");
    return [{ role, content: text, ...(images.length > 0 && { images }) }];
  }
  if (role === "assistant") {
    const calls = content.flatMap((part) =>
      part.type === "tool-call"
        ? {
            id: part.toolCallId,
            // One that was no JSON stands in the history as the model wrote it.
            function: { name: part.toolName, arguments: isRecord(part.input) ? part.input : {} },
          }
        : [],
    );
    return [
      {
        role,
        content: textOf(content, "text"),
        thinking: textOf(content, "reasoning") || undefined,
        ...(calls.length > 0 && { tool_calls: calls }),
      },
    ];
  }
  // Here the role is "tool". Two results in one message give two messages, each with the id of its
  // call.
  return content.flatMap((part) =>
    part.type === "tool-result"
      ? { role, tool_name: part.toolName, tool_call_id: part.toolCallId, content: resultText(part) }
      : [],
  );
}

const textOf = (
  parts: readonly { type: string; text?: unknown }[],
  type: "text" | "reasoning",
  separator = "",
) => parts.flatMap((part) => (part.type === type ? String(part.text) : [])).join(separator);

function toBase64({ mediaType, data }: LanguageModelV4FilePart): string[] {
  // A picture given as an address or in another form than data is skipped, like a file of another
  // type.
  if (!mediaType.startsWith("image") || data.type !== "data") return [];
  // A string is taken to be base64 already; encoding it again would spoil the picture.
  return [typeof data.data === "string" ? data.data : Buffer.from(data.data).toString("base64")];
}

function resultText({ output }: LanguageModelV4ToolResultPart): string {
  if (output.type === "execution-denied") return output.reason ?? "The call was not allowed.";
  // A text goes out as it is, without the quotes that JSON.stringify would add.
  return typeof output.value === "string" ? output.value : JSON.stringify(output.value);
}
