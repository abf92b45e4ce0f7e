/*
 * Sends a chat call to Ollama and turns its answer, one JSON value a line, into the stream parts
 * of the AI SDK. The request is built first, with a context window fitted to an estimate of the
 * call. The answer then runs through a chain of lazy generators: bytes become text, text becomes
 * checked pieces, and pieces become parts. Nothing is collected on the way, so an error in a later
 * line reaches the reader after earlier parts were already delivered.
 */
import { ReadableStream as NodeReadableStream } from "node:stream/web";
import {
  APICallError,
  type LanguageModelV4,
  type LanguageModelV4CallOptions,
  type LanguageModelV4FinishReason,
  type LanguageModelV4StreamPart,
  type LanguageModelV4StreamResult,
} from "@ai-sdk/provider";
import { z } from "zod";
import { externalError, preconditionError } from "#bridge/shared/errors.ts";
import { needsBuildMode } from "#bridge/shared/models/turn-errors.ts";
import { getOllamaBaseUrl } from "../addresses.ts";
import { type OllamaModelInfo, ollamaWindow } from "./ollama.ts";
import { toOllamaMessages, toOllamaTools } from "./ollama-messages.ts";
import { estimateCall } from "./window.ts";

/**
 * The defaults let the reader treat a missing text as an empty one, while the counts and the
 * reason stay optional because a piece may come without them. The arguments of a call are left
 * unchecked.
 */
const pieceSchema = z.object({
  error: z.string().optional(),
  message: z
    .object({
      content: z.string().default(""),
      thinking: z.string().default(""),
      tool_calls: z
        .array(
          z.object({
            id: z.string().optional(),
            function: z.object({ name: z.string(), arguments: z.unknown() }),
          }),
        )
        .nullish(),
    })
    .optional(),
  done_reason: z.string().optional(),
  prompt_eval_count: z.number().optional(),
  eval_count: z.number().optional(),
});
type Piece = z.infer<typeof pieceSchema>;

/**
 * A model of Ollama in its own protocol. In OpenAI's it cuts each prompt to a few thousand tokens
 * without a word, because a request cannot ask for a larger context window there.
 */
export class OllamaModel implements LanguageModelV4 {
  readonly specificationVersion = "v4";
  readonly provider = "ollama";
  /**
   * With no address listed here, the SDK downloads files before the call. That matters because the
   * conversion of messages passes on only pictures that come as data.
   */
  readonly supportedUrls = {};
  readonly modelId: string;
  readonly #info: OllamaModelInfo;
  readonly #fetch: typeof fetch;

  constructor(modelId: string, info: OllamaModelInfo, send: typeof fetch) {
    this.modelId = modelId;
    this.#info = info;
    this.#fetch = send;
  }

  async doGenerate(): Promise<never> {
    throw externalError("Models of Ollama are only streamed");
  }

  async doStream(options: LanguageModelV4CallOptions): Promise<LanguageModelV4StreamResult> {
    // Checked before anything is sent, so the user gets this reason and not an error of the
    // server. An empty list of tools passes.
    if (options.tools?.length && !this.#info.takesTools)
      throw preconditionError(needsBuildMode(this.modelId));
    const url = `${getOllamaBaseUrl()}/api/chat`;
    // This may wait for a request of its own, because the size of the window depends on what
    // Ollama has loaded.
    const body = await this.#buildRequest(options);
    const response = await this.#fetch(url, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(body),
      signal: options.abortSignal,
    });
    // A failure is read to its end here, as its body holds the server's reason. Only a good answer
    // is handed on as a stream.
    if (!response.ok || !response.body) {
      throw new APICallError({
        message: response.statusText,
        url,
        requestBodyValues: body,
        statusCode: response.status,
        responseBody: await response.text(),
      });
    }
    const lines = readLines(response.body.pipeThrough(new TextDecoderStream()));
    // With the DOM's types in scope the global class has no `from`.
    const stream: unknown = NodeReadableStream.from(toParts(lines));
    return { stream: stream as LanguageModelV4StreamResult["stream"], request: { body } };
  }

  async #buildRequest(options: LanguageModelV4CallOptions): Promise<object> {
    const { thinks, hasEfforts } = this.#info;
    const { prompt, tools, temperature, maxOutputTokens, reasoning } = options;
    // A model that does not think gets no "think" field at all. One with efforts gets the asked
    // one, such as "low", and any other thinking model gets true. The window grows by doubling: an
    // estimate of 40,000 tokens asks for 65,536 when 32,768 is loaded, unless the model's largest
    // window is smaller.
    return {
      model: this.modelId,
      messages: toOllamaMessages(prompt),
      tools: toOllamaTools(tools),
      ...(thinks && { think: hasEfforts && reasoning ? reasoning : true }),
      // Better an error than a prompt or an answer without its beginning.
      truncate: false,
      shift: false,
      options: {
        num_ctx: await ollamaWindow(this.modelId, this.#info, estimateCall(options)),
        num_predict: maxOutputTokens,
        temperature,
      },
    };
  }
}

/** One JSON value stands on each line. */
async function* readLines(source: AsyncIterable<string>): AsyncGenerator<Piece> {
  // Chunks end anywhere, even within a value. After `{"a":1}` with a line break and then `{"b"`,
  // the first line is yielded and `{"b"` waits here for the next chunk.
  let rest = "";
  for await (const text of source) {
    const lines = (rest + text).split("\n");
    // The last item has no line break after it yet. It is an empty string when the chunk ended
    // with one.
    rest = lines.pop() ?? "";
    for (const line of lines) if (line.trim()) yield pieceSchema.parse(JSON.parse(line));
  }
  // The last value may come without a line break; without this step it would be lost, and with it
  // perhaps the reason and the counts.
  if (rest.trim()) yield pieceSchema.parse(JSON.parse(rest));
}

/**
 * At most one block is open at a time. A block is ended before one of the other kind starts, and
 * the finish part comes last, built from the last piece seen.
 */
async function* toParts(pieces: AsyncIterable<Piece>): AsyncGenerator<LanguageModelV4StreamPart> {
  yield { type: "stream-start", warnings: [] };
  let open: { kind: "text" | "reasoning"; id: string } | undefined;
  let blocks = 0;
  let calls = 0;
  // Stays empty when no piece arrives, and the finish then reports an interruption without counts.
  let last: Piece = {};
  for await (const piece of pieces) {
    // Once an answer has begun its status can no longer change, so a later failure comes as a line
    // of its own. Throwing breaks the stream off without a finish part.
    if (piece.error !== undefined) throw externalError(piece.error);
    last = piece;
    const { thinking = "", content = "", tool_calls } = piece.message ?? {};
    for (const [kind, delta] of [
      ["reasoning", thinking],
      ["text", content],
    ] as const) {
      // Needed for more than tidiness: a piece of reasoning has an empty content, which would
      // otherwise close the reasoning block each time.
      if (delta === "") continue;
      // Thinking "a", thinking "b" and content "c" give block 1 with two deltas, its end, and then
      // block 2.
      if (open?.kind !== kind) {
        if (open) yield { type: `${open.kind}-end`, id: open.id };
        open = { kind, id: String(++blocks) };
        yield { type: `${kind}-start`, id: open.id };
      }
      yield { type: `${kind}-delta`, id: open.id, delta };
    }
    // Calls arrive whole, so each is one part without deltas. They leave an open text block open.
    // An id is made up when the server gives none, since the result must later name its call.
    for (const { id, function: call } of tool_calls ?? []) {
      calls++;
      yield {
        type: "tool-call",
        toolCallId: id ?? crypto.randomUUID(),
        toolName: call.name,
        input: JSON.stringify(call.arguments ?? {}),
      };
    }
  }
  if (open) yield { type: `${open.kind}-end`, id: open.id };
  yield {
    type: "finish",
    finishReason: { unified: finishReasonOf(last, calls), raw: last.done_reason },
    usage: {
      inputTokens: {
        total: last.prompt_eval_count,
        noCache: undefined,
        cacheRead: undefined,
        cacheWrite: undefined,
      },
      outputTokens: { total: last.eval_count, text: undefined, reasoning: undefined },
    },
  };
}

function finishReasonOf(
  { done_reason: reason }: Piece,
  calls: number,
): LanguageModelV4FinishReason["unified"] {
  // No reason was given by the last piece, so the answer broke off before its proper end.
  if (reason === undefined) return "interrupted";
  // Goes before the count of calls: an answer that was cut off is reported as such even if it made
  // some.
  if (reason === "length") return "length";
  // The reason itself does not tell calls from a plain end, so the count decides.
  return calls > 0 ? "tool-calls" : "stop";
}
