import { afterEach, expect, test, vi } from "vitest";
import {
  applyPatch,
  hashText,
  type StreamingPatch,
} from "#bridge/shared/chat-turns/streaming-patch.ts";
import { escapeTagAttributeBrackets } from "./attribute-brackets.ts";
import { type ModelStreamPart, ResponseWriter } from "./response-writer.ts";
import { StreamedAnswer } from "./streamed-answer.ts";

afterEach(() => void vi.useRealTimers());

function startAnswer() {
  const patches: StreamingPatch[] = [];
  const stored: string[] = [];
  const answer = new StreamedAnswer({
    send: (patch) => void patches.push(patch),
    store: (text) => void stored.push(text),
  });
  return { answer, patches, stored };
}

const tag = (attributes: string) => `<velkrin-studio-write ${attributes}>`;

test.each([
  [tag('a="use <a> tags"'), tag('a="use ＜a＞ tags"')],
  [tag('a="1 < 2 > 0" b="<i>"'), tag('a="1 ＜ 2 ＞ 0" b="＜i＞"')],
  [tag('a="<c>" b="x > y"'), tag('a="＜c＞" b="x > y"')],
  [tag('a="x > y" b="<c>"'), null],
  [
    `${tag('a="<b>"')}<p id="<b>">${tag('a="<i>"')}.`,
    `${tag('a="＜b＞"')}<p id="<b>">${tag('a="＜i＞"')}.`,
  ],
  [`<velkrin-studio-x a="1" ${tag('a="<b>"')}`, `<velkrin-studio-x a="1" ${tag('a="＜b＞"')}`],
  ['<velkrin-studio-write a="<b>" never ends', null],
  [`<velkrin-studio-write ${'"quoted" '.repeat(40)}`, null],
])("the brackets of %s are the same however it is cut into pieces", (text, escaped) => {
  const expected = escaped ?? text;
  expect(escapeTagAttributeBrackets(text)).toBe(expected);
  for (let size = 1; size < text.length; size++) {
    const { answer, patches } = startAnswer();
    for (let start = 0; start < text.length; start += size)
      answer.append(text.slice(start, start + size));
    const received = patches.reduce((copy, patch) => applyPatch(copy, patch)!, hashText(""));
    expect([answer.close(), received.text]).toEqual([expected, expected]);
  }
});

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
  let text = "";
  const writer = new ResponseWriter({ append: (piece) => void (text += piece) });
  const call = {
    toolName: "my__mail__send",
    toolCallId: "1",
    input: { body: "</velkrin-studio-x>" },
  };
  writer.writeTag("<card/>");
  for (const part of [
    { type: "reasoning-delta", text: "Hm" },
    { type: "tool-call", ...call },
    { type: "tool-error", ...call, error: new Error("<no>") },
    { type: "reasoning-delta", text: "Oh" },
  ])
    writer.write(part as ModelStreamPart);
  writer.end();

  const attributes = 'server="my__mail" tool="send" call-id="1"';
  expect(text).toBe(`<think>Hm</think><velkrin-studio-mcp-tool-call ${attributes}>
{"body":"＜/velkrin-studio-x>"}
</velkrin-studio-mcp-tool-call>
<card/>
<velkrin-studio-mcp-tool-result ${attributes} is-error="true">
&lt;no&gt;
</velkrin-studio-mcp-tool-result>
<think>Oh</think>`);
});
