/*
 * Sends calls through withCommonMiddleware to mock models and checks both directions. The first
 * test looks at the answer: small pieces are joined without losing any, even if the stream breaks.
 * The second looks at the request the mock received, from which hidden letters must be gone at any
 * depth while files stay untouched.
 */
import type { LanguageModelV4Prompt, LanguageModelV4StreamPart as Part } from "@ai-sdk/provider";
import { MockLanguageModelV4 } from "ai/test";
import { expect, test } from "vitest";
import { withCommonMiddleware } from "./middleware.ts";

const thought = (delta: string): Part => ({ type: "reasoning-delta", id: "1", delta });
const text = (delta: string): Part => ({ type: "text-delta", id: "1", delta });

/**
 * Parts other than text appear by their type, so a stray one would spoil the comparison.
 */
const joinTexts = (parts: Part[]) =>
  parts.map((part) => (part.type === "text-delta" ? part.delta : part.type)).join("");

/**
 * Throws with no pause after the last part, while the middleware may still hold back joined text.
 */
function* breakAfter(...parts: Part[]) {
  yield* parts;
  throw new Error("The connection is gone");
}

test("pieces that come at once go on as one, also when the stream breaks right after them", async () => {
  const pieces = [thought("Hm"), ...Array.from({ length: 1000 }, (_, n) => text(`${n} `))];
  const model = new MockLanguageModelV4({
    doStream: async () => ({ stream: ReadableStream.from(breakAfter(...pieces)) }),
  });
  const client = await withCommonMiddleware({ model, builtinProviderId: "test" });
  const { stream } = await client.model.doStream({ prompt: [] });
  const seen: Part[] = [];
  const read = async () => {
    // Filled from outside the loop's result, so the parts that came before the error can still be
    // checked.
    for await (const part of stream) seen.push(part);
  };
  await expect(read()).rejects.toThrow("The connection is gone");
  const [first, ...others] = seen;
  // Not joined with the text after it, since only pieces of the same type and id become one.
  expect(first).toEqual(thought("Hm"));
  expect(joinTexts(others)).toBe(joinTexts(pieces.slice(1)));
  // No exact number, because how many pieces arrive between two passes depends on the event loop.
  expect(others.length).toBeLessThan(1000);
});

test("letters that nobody sees reach no model, whatever holds them", async () => {
  const model = new MockLanguageModelV4({
    doStream: async () => ({ stream: ReadableStream.from<Part>([]) }),
  });
  const client = await withCommonMiddleware({ model, builtinProviderId: "test" });
  // Characters from the Unicode tag block, which are not drawn on screen.
  const hidden = "\u{e0070}\u{e0061}\u{e0079}";
  const output = { type: "text" as const, value: `Account 5${hidden}` };
  // A PDF, so fitPictures leaves it alone too and the bytes must arrive equal.
  const data = { type: "data" as const, data: new Uint8Array([1, 2]) };
  const prompt: LanguageModelV4Prompt = [
    {
      role: "user",
      content: [
        { type: "text", text: `🏴\u{e0067}\u{e007f}${hidden}` },
        { type: "file", mediaType: "application/pdf", data },
      ],
    },
    {
      role: "tool",
      content: [{ type: "tool-result", toolCallId: "1", toolName: "read_file", output }],
    },
  ];
  // Nested three objects deep, to show that the schema of a tool is searched to the bottom.
  const inputSchema = { properties: { to: { description: `A name${hidden}` } } };
  const description = `Pays${hidden}`;
  await client.model.doStream({
    prompt,
    tools: [{ type: "function", name: "pay", description, inputSchema }],
  });
  const [sent] = model.doStreamCalls;
  const texts = JSON.stringify([sent?.prompt, sent?.tools]);
  expect(texts).toContain("Account 5");
  // The two that remain belong to the flag emoji before them, whose sequence ends with U+E007F;
  // those after it are removed.
  expect(texts.match(/[\u{e0000}-\u{e007f}]/gu)).toEqual(["\u{e0067}", "\u{e007f}"]);
  expect(sent?.prompt[0]?.content[1]).toEqual(prompt[0]?.content[1]);
});
