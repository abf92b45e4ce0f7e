/*
 * Feeds sample tag text through the parser and the pairing, then compares the first call's state
 * while the answer streams with its state once streaming has stopped.
 */
import { expect, test } from "vitest";
import { parseMessageBlocks } from "#bridge/shared/response-tags/parser.ts";
import { toolCall, toolResult } from "../test-support/sample-tags.ts";
import { pairToolCalls, toolCallState } from "./tool-calls.ts";

const begun = toolCall("a", "run", {});
const held = toolCall("a", "run", {}, { "not-begun": "true" });

test.each([
  ["runs", begun, "pending", "cut"],
  ["waits for another one", held, "waiting", "skipped"],
  ["waits for the user", held.replace('"a"', '"asks"'), "asking", "skipped"],
  ["was declined", held + toolResult("a", "", { "was-refused": "true" }), "skipped", "skipped"],
  ["is done", begun + toolResult("a", ""), "finished", "finished"],
])("a call that %s says so, and also after a stop", (_, answer, live, stopped) => {
  const [call] = pairToolCalls(parseMessageBlocks(answer)).calls;
  // The row whose id became "asks" matches this set; the calls with id "a" fall through to
  // "pending" or "waiting".
  const asking = new Set(["asks"]);
  const states = [true, false].map((isStreaming) => toolCallState(call!, { isStreaming, asking }));
  expect(states).toEqual([live, stopped]);
});
