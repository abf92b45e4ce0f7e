import { randomUUID } from "node:crypto";
import type { LanguageModelV4StreamPart as Part } from "@ai-sdk/provider";
import { isRecord, parseJson } from "#bridge/shared/json.ts";

const opening = "<tool_call>";
const closing = "</tool_call>";

/**
 * Finds all calls of tools in a model's stream, and has them run. Local models write one into their text
 * now and then, and their server does not notice: it becomes the call that it is meant to be.
 */
export class CallReader {
  readonly #tools: ReadonlySet<string>;
  /** The end of the text that has been passed on. */
  #line = "";
  #isInCodeBlock = false;
  /** What may be the beginning of a call. */
  #held = "";
  #hasWrittenCalls = false;
  /**
   * The library runs tools only after an end that it knows to ask for them. Some servers have names of
   * their own for it, and whole calls are also meant where the output limit has cut what follows them.
   */
  readonly #endsOfCalls = new Set<string>();

  constructor(tools: ReadonlySet<string>) {
    this.#tools = tools;
  }

  *read(part: Part): Generator<Part> {
    if (part.type === "text-delta") {
      this.#held += part.delta;
      yield* this.#readHeld(part.id, false);
      return;
    }
    if (part.type === "text-end") yield* this.#readHeld(part.id, true);
    if (part.type === "tool-call") {
      this.#endsOfCalls.add("other");
      if (parseJson(part.input) !== undefined) this.#endsOfCalls.add("length");
    }
    if (part.type === "finish") {
      const { finishReason } = part;
      const isAfterCalls = this.#hasWrittenCalls || this.#endsOfCalls.has(finishReason.unified);
      if (isAfterCalls) finishReason.unified = "tool-calls";
    }
    yield part;
  }

  *#readHeld(id: string, isWhole: boolean): Generator<Part> {
    while (this.#held !== "") {
      yield* this.#pass(id, isWhole ? indexOrEnd(this.#held, opening) : startOfOpening(this.#held));
      if (this.#held.length < opening.length) return;
      const end = this.#held.indexOf(closing);
      const body = this.#held.slice(opening.length, end < 0 ? undefined : end);
      // Within a sentence or a code block it is an example.
      const isQuoted = this.#isInCodeBlock || this.#line.trim() !== "";
      const isCall = /^\s*([{<]|$)/.test(body) && !isQuoted;
      if (isCall && end < 0 && !isWhole) return;
      const call = isCall && readCall(body, this.#tools);
      if (!call) yield* this.#pass(id, opening.length);
      else {
        this.#hasWrittenCalls = true;
        this.#held = end < 0 ? "" : this.#held.slice(end + closing.length);
        yield call;
      }
    }
  }

  *#pass(id: string, length: number): Generator<Part> {
    const delta = this.#held.slice(0, length);
    this.#held = this.#held.slice(length);
    const [rest = "", ...lines] = delta.split("\n");
    this.#line += rest;
    for (const line of lines) {
      if (/^\s*```/.test(this.#line)) this.#isInCodeBlock = !this.#isInCodeBlock;
      this.#line = line;
    }
    if (delta !== "") yield { type: "text-delta", id, delta };
  }
}

const indexOrEnd = (text: string, part: string) =>
  text.includes(part) ? text.indexOf(part) : text.length;

/** The end of the text may become one when more arrives. */
function startOfOpening(text: string): number {
  const last = text.lastIndexOf("<");
  const mayBegin = last >= 0 && opening.startsWith(text.slice(last));
  return Math.min(indexOrEnd(text, opening), mayBegin ? last : text.length);
}

/** The other form that models are taught. Its values are texts, which the tools can read. */
function readElements(body: string): unknown {
  const [, name, parameters = ""] = /<function=([\w-]+)>([^]*)<\/function>/.exec(body) ?? [];
  if (name === undefined) return undefined;
  const values = parameters.matchAll(/<parameter=([\w-]+)>\n?([^]*?)\n?<\/parameter>/g);
  return {
    name,
    arguments: Object.fromEntries(Array.from(values, ([, key = "", value]) => [key, value])),
  };
}

/** One whose input can't be read is still a call, and the model is told what is wrong with it. */
function readCall(body: string, tools: ReadonlySet<string>): Part | undefined {
  const call = parseJson(body) ?? readElements(body);
  const name = isRecord(call)
    ? call.name
    : /"name"\s*:\s*"([^"]+)"|<function=([\w-]+)/.exec(body)?.slice(1).find(Boolean);
  if (typeof name !== "string" || !tools.has(name)) return undefined;
  const input = isRecord(call) ? (call.arguments ?? {}) : body;
  return {
    type: "tool-call",
    toolCallId: randomUUID().replaceAll("-", "").slice(0, 9),
    toolName: name,
    input: typeof input === "string" ? input : JSON.stringify(input),
  };
}
