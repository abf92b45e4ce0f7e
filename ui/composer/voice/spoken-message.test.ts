/*
 * Checks which words of an answer are spoken and where they are cut.
 */
import { expect, test } from "vitest";
import { spokenTextOfMessage } from "./spoken-message.ts";

test("the last words of an answer are spoken, without marks and code, and up to a whole sentence", () => {
  const answer =
    "I look.\n<think>secret</think>## Done\n- See [the *docs*](https://a.b) ![x](y)\n```\nx\n```\n1. `run` it. Good luck\n<velkrin-studio-chat-summary>Docs</velkrin-studio-chat-summary>\n";
  const spoken = "Done See the docs Code omitted. run it. Good luck";
  expect(spokenTextOfMessage(answer, 100)).toBe(spoken);
  // One character too few leaves "Good luc" at the end, so the text goes back to the last full
  // stop before a space.
  expect(spokenTextOfMessage(answer, spoken.length - 1)).toBe(
    "Done See the docs Code omitted. run it.",
  );
});
