import type { LanguageModelV4StreamPart as Part } from "@ai-sdk/provider";
import { MockLanguageModelV4 } from "ai/test";
import { expect, test } from "vitest";
import { withCommonMiddleware } from "./middleware.ts";

const thought = (delta: string): Part => ({ type: "reasoning-delta", id: "1", delta });
const text = (delta: string): Part => ({ type: "text-delta", id: "1", delta });

const joinTexts = (parts: Part[]) =>
  parts.map((part) => (part.type === "text-delta" ? part.delta : part.type)).join("");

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
    for await (const part of stream) seen.push(part);
  };
  await expect(read()).rejects.toThrow("The connection is gone");
  const [first, ...others] = seen;
  expect(first).toEqual(thought("Hm"));
  expect(joinTexts(others)).toBe(joinTexts(pieces.slice(1)));
  expect(others.length).toBeLessThan(1000);
});
