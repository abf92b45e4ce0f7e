/*
 * Checks that an answer mixing a tag, a heading, lists, links and code becomes plain words for
 * speech.
 */
import { expect, test } from "vitest";
import { spokenTextOfMessage } from "./speech.ts";

test("an answer is spoken without its tags, marks and code", () => {
  const answer =
    "## Done\n<think>secret</think>- See [the *docs*](https://a.b) ![x](y)\n```\nx\n```\n1. `run` it";
  expect(spokenTextOfMessage(answer)).toBe("Done See the docs Code omitted. run it");
});
