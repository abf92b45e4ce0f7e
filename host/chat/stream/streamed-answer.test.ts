/*
 * Feeds pieces and stream parts into an answer whose send and store are plain callbacks, and
 * checks the patches, the saved texts and the final markup that result. Some tests drive the
 * answer directly; the others put a ResponseWriter in front of it and read the text that close
 * returns. Where timing matters, the clock is faked, so delays are exact.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { StreamingPatch } from "#bridge/shared/chat-turns/streaming-patch.ts";
import { type ModelStreamPart, ResponseWriter } from "./response-writer.ts";
import { StreamedAnswer } from "./streamed-answer.ts";

// Runs after a failed test too, so neither a fake clock nor the spy on performance.now reaches the
// next one.
afterEach(() => void vi.useRealTimers().restoreAllMocks());

function startAnswer() {
  const patches: StreamingPatch[] = [];
  const stored: string[] = [];
  const answer = new StreamedAnswer({
    send: (patch) => void patches.push(patch),
    store: (text) => void stored.push(text),
  });
  return { answer, patches, stored };
}

// The empty piece makes no patch. Truncating "abcd" to 3 keeps "abc", so the last hash covers
// "abc" and the one before it "ab". The first patch keeps nothing and has no hash.
test("a patch carries the hash of the text that it keeps", () => {
  const { answer, patches } = startAnswer();
  for (const piece of ["ab", "", "cd"]) answer.append(piece);
  answer.truncate(3);
  answer.close();
  expect(patches).toEqual([
    { offset: 0, content: "ab" },
    { offset: 2, content: "cd", prefixHash: 5860902 },
    { offset: 3, content: "", prefixHash: 193409669 },
  ]);
});

// "a" is saved at once and starts the pause; "b" and "c" wait for its end at 150 ms. The timer
// after that finds nothing new and sets no other, hence the count of 0.
test("the text is stored at once, then every 150 ms, also when no further piece comes", () => {
  vi.useFakeTimers();
  const { answer, stored } = startAnswer();
  for (const piece of "abc") answer.append(piece);
  vi.advanceTimersByTime(149);
  expect(stored).toEqual(["a"]);
  vi.advanceTimersByTime(1000);
  expect([stored, vi.getTimerCount()]).toEqual([["a", "abc"], 0]);
});

test("tool calls become tags that nothing in them can break out of", () => {
  const { answer } = startAnswer();
  const writer = new ResponseWriter(answer);
  const call = {
    toolName: "my__mail__send",
    toolCallId: "1",
    input: { body: "</velkrin-studio-x>" },
  };
  // Handed over first, yet the card is expected behind the tag of the call and before its result.
  writer.writeTag("<card/>");
  writer.markBegun("1");
  for (const part of [
    { type: "reasoning-delta", text: "Hm" },
    { type: "tool-call", ...call },
    { type: "tool-error", ...call, error: new Error("<no>") },
    { type: "reasoning-delta", text: "Oh" },
  ])
    writer.write(part as ModelStreamPart);
  writer.end();

  const attributes = 'server="my__mail" tool="send" call-id="1"';
  expect(answer.close()).toBe(`<think>Hm</think><velkrin-studio-mcp-tool-call ${attributes}>
{"body":"＜/velkrin-studio-x>"}
</velkrin-studio-mcp-tool-call>
<card/>
<velkrin-studio-mcp-tool-result ${attributes} is-error="true">
&lt;no&gt;
</velkrin-studio-mcp-tool-result>
<think>Oh</think>`);
});

test("a call says that it has not begun until it begins; many calls of a long answer tell that together", () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  let now = 0;
  vi.spyOn(performance, "now").mockImplementation(() => now);
  // Each patch costs 10 ms on the mocked clock. Divided by maxShare, 0.05, that makes the 200 ms
  // between two updates below. Storing costs nothing, so saving keeps its own interval.
  const answer = new StreamedAnswer({ send: () => void (now += 10), store() {} });
  const writer = new ResponseWriter(answer);
  for (const toolCallId of ["1", "2", "3", "4"])
    writer.write({ type: "tool-call", toolName: "run", toolCallId, input: {} });
  const waitingAfter = (ms: number) => {
    vi.advanceTimersByTime(ms);
    return Array.from(answer.text.matchAll(/(\d)" not-begun/g), ([, id]) => id).join("");
  };
  writer.markBegun("1");
  expect(waitingAfter(1)).toBe("234");
  writer.markBegun("2");
  writer.markBegun("3");
  expect([waitingAfter(199), waitingAfter(1)]).toEqual(["234", "4"]);
  writer.markBegun("4");
  writer.end();
  expect(waitingAfter(0)).toBe("");
});

test("a result says whether its call failed, with which code, or was skipped", () => {
  const { answer } = startAnswer();
  const writer = new ResponseWriter(answer);
  // All three results have the same call id, so the last one also shows that a mark counts for one
  // result only.
  for (const reason of [{ exitCode: 1 }, { wasSkipped: true as const }, undefined]) {
    if (reason) writer.markFailed("1", reason);
    writer.write({
      type: "tool-result",
      toolName: "run",
      toolCallId: "1",
      output: "",
    } as ModelStreamPart);
  }
  expect(answer.close().match(/(?<=call-id="1").*(?=>)/g)).toEqual([
    ' is-error="true" exit-code="1"',
    ' was-refused="true"',
    "",
  ]);
});

// The end of a text item adds a blank line after "Got it", but nothing inside the open file tag,
// where the thought is left out as well.
test("text items are paragraphs, and a file that is being written takes in nothing else", () => {
  const { answer } = startAnswer();
  const writer = new ResponseWriter(answer);
  const file = '<velkrin-studio-write path="a">';
  for (const part of [
    { type: "text-delta", text: "Got it" },
    { type: "text-end" },
    { type: "text-delta", text: `Here:\n${file}b` },
    { type: "text-end" },
    { type: "reasoning-delta", text: "Hm" },
    { type: "text-delta", text: "c" },
  ])
    writer.write(part as ModelStreamPart);
  writer.end();
  expect(answer.close()).toBe(`Got it\n\nHere:\n${file}bc`);
});
