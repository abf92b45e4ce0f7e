/*
 * Checks the steps between a chat's stored messages and what a model or a title shows of them, on
 * small hand-written histories without a database or a model. Stored answers are plain text with
 * tool calls and results as tags, which `readAnswerSteps` parses and `toModelMessages` turns into
 * messages, before `repairToolCallPairs` puts each result behind its call. The other tests pass
 * rows or messages straight to the function they check.
 */
import type { ModelMessage } from "ai";
import { expect, test } from "vitest";
import { selectMessagesSinceCompaction } from "../compaction/messages.ts";
import { formatCompactionTranscript } from "../compaction/transcript.ts";
import { readAnswerSteps, toModelMessages } from "./answer-steps.ts";
import { omitStalePageSnapshots } from "./page-snapshots.ts";
import { repairToolCallPairs } from "./stored-messages.ts";
import { titleFromPrompt } from "./text.ts";

const user = (content: string) => ({ role: "user" as const, content });
const answer = (content: string) => ({ role: "assistant" as const, content });
const result = (body: string, tool = "read_page") =>
  `<velkrin-studio-mcp-tool-result server="Tessorin" tool="${tool}" call-id="1">${body}</velkrin-studio-mcp-tool-result>`;

// A dot inside `1.500` or after `Dr` ends no sentence, and a bare "Great!" is passed over. Long
// titles lose whole words where they can: eleven times "word" takes 54 characters and a twelfth
// would make 59, while 61 letters without a space are cut at 57.
test.each([
  ["  Add a\ncart. Then more", "Add a cart"],
  ["...why?", "...why"],
  ["?!", "?!"],
  ["In prices.xlsx the pump is 1.500 €. Is it?", "In prices.xlsx the pump is 1.500 €"],
  ["Great! Please add a cart.", "Please add a cart"],
  ["Eine Seite z. B. für Dr. Ott. Mit Karte.", "Eine Seite z. B. für Dr. Ott"],
  ["word ".repeat(13), `${"word ".repeat(11).trim()}…`],
  ["x".repeat(61), `${"x".repeat(57)}…`],
  [" ", ""],
  ["Fix error:\n\n```log\nNo tide table\n```", "Fix error: No tide table"],
  ["@media:red%20fox.png Use this as the logo", "Use this as the logo"],
  ["Replace @media:old.png by @media:red%20fox.png", "Replace old.png by red fox.png"],
])("the title of %j", (prompt, title) => expect(titleFromPrompt(prompt)).toBe(title));

test("only the newest page snapshot keeps its body", () => {
  const history = [
    answer(result("one") + result("kept", "click")),
    answer(result("two") + result("three")),
  ];
  const text = omitStalePageSnapshots(history)
    .map(({ content }) => content)
    .join("");
  // Newest counts by result, not by message: `two` goes stale although it shares its message with
  // `three`. The older `click` result stays, since it is no page snapshot.
  expect(text.match(/one|kept|two|three|stale/g)).toEqual(["stale", "kept", "stale", "three"]);
});

test("the history of a compacted chat is its newest summary and the turns since", () => {
  // A summary sorts before the prompt of its turn, but is stored after that turn's messages.
  const stored = "u1 a2 s5 u3 a4 s8 u6 a7 u9".split(" ").map(([kind, id]) => ({
    id: Number(id),
    role: kind === "u" ? "user" : "assistant",
    isCompactionSummary: kind === "s",
  }));
  // Prompt 6 and answer 7 have lower ids than summary 8 but belong to its turn, so they stay and
  // follow it.
  expect(selectMessagesSinceCompaction(stored).map(({ id }) => id)).toEqual([8, 6, 7, 9]);
  expect(selectMessagesSinceCompaction(stored.slice(0, 2))).toHaveLength(2);
});

test("a compaction transcript cuts long tool results", () => {
  // The count of 5000 leaves out the line breaks around the body.
  expect(formatCompactionTranscript([answer(result(`\n${"x".repeat(5000)}\n`))], 7)).toContain(
    `<tool-result name="read_page" server="Tessorin" chars="5000" truncated="true">\n${"x".repeat(1000)}\n...\n</tool-result>`,
  );
});

test("calls that ran beside each other keep their results, whatever stands between these", () => {
  const stored = "call-a call-b result-a Card call-c result-c result-b Done".replaceAll(
    /(call|result)-(\w) /g,
    `<velkrin-studio-mcp-tool-$1 server="" tool="t" call-id="$2">{}</velkrin-studio-mcp-tool-$1>`,
  );
  const messages = repairToolCallPairs(toModelMessages(readAnswerSteps(stored)));
  const partsOf = ({ content }: ModelMessage) =>
    typeof content === "string"
      ? content
      : content.map((part) => ("toolCallId" in part ? part.toolCallId : part.type)).join();
  // Results follow the order of the calls, so `b` precedes `c` although it was stored after it.
  expect(messages.map(partsOf)).toEqual(["a,b,text,c", "a,b,c", "Done"]);
});

test("each stored tool call is directly followed by its result, or dropped", () => {
  const call = (toolCallId: string) => ({
    type: "tool-call" as const,
    toolCallId,
    toolName: "t",
    input: {},
  });
  const outcome = (toolCallId: string): ModelMessage => ({
    role: "tool",
    content: [
      { type: "tool-result", toolCallId, toolName: "t", output: { type: "text", value: "" } },
    ],
  });
  const expired = { input: "not a record", providerOptions: { openai: { itemId: "1" } } };
  // `a` and `c` lack results and `stray` lacks a call, so they go, along with the reasoning left
  // alone beside `c`. The user's message moves behind the result of `b`, whose unusable input
  // becomes an empty object.
  expect(
    repairToolCallPairs([
      { role: "assistant", content: [call("a"), { ...call("b"), ...expired }] },
      user("Meanwhile"),
      outcome("b"),
      outcome("stray"),
      { role: "assistant", content: [{ type: "reasoning", text: "Hm" }, call("c")] },
    ]),
  ).toEqual([{ role: "assistant", content: [call("b")] }, outcome("b"), user("Meanwhile")]);
});
