/*
 * Feeds texts to an answer stream and checks the chunks sent, covering merging, a rewrite beyond
 * the size limit and giving up.
 */
import { expect, test } from "vitest";
import { type AnswerChunk, AnswerStream } from "./answer-stream.ts";

async function chunksOf(...texts: string[]): Promise<AnswerChunk[]> {
  const chunks: AnswerChunk[] = [];
  const stream = new AnswerStream(async (chunk) => void chunks.push(chunk));
  // The first update starts sending at once; the others arrive before that send settles, so they
  // share one chunk.
  for (const text of texts) stream.update(text);
  await stream.drain();
  return chunks;
}

test("changes that come while a chunk is in flight are merged", async () => {
  expect(await chunksOf("a", "ab", "abc")).toEqual([
    { delta: "a", text: "a" },
    { delta: "bc", text: "abc" },
  ]);
});

test("a long text that is rewritten is sent again from its beginning", async () => {
  // Exactly the most that a chunk may carry as whole text, so "rest" must follow as a delta alone.
  const beginning = "b".repeat(64_000);
  expect(await chunksOf("a", `${beginning}rest`)).toEqual([
    { delta: "a", text: "a" },
    { text: beginning },
    { delta: "rest" },
  ]);
});

test("after three failures it gives up with an error", async () => {
  const stream = new AnswerStream(() => Promise.reject(new Error("No relay")));
  stream.update("a");
  await stream.drain();
  expect(stream.error).toContain("could not deliver the stream");
});
