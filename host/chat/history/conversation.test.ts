import type { ModelMessage } from "ai";
import { expect, test } from "vitest";
import { escapeXmlText } from "#bridge/shared/escaping.ts";
import { buildConversation, type HistoryRow } from "./conversation.ts";
import { formatTranscript } from "./transcript.ts";

const user = (content: string) => ({ role: "user" as const, content });
const assistant = (content: string) => ({ role: "assistant" as const, content });

/** Stored prompts and answers in turn; the last is the new prompt. */
async function conversation(
  texts: string[],
  reader = {},
  undecided: number[] = [],
): Promise<ModelMessage[]> {
  const rows = texts.map((content, id): HistoryRow => ({
    id,
    role: id % 2 === 0 ? "user" : "assistant",
    content,
    createdAt: new Date(2026, 0, 5),
    model: "own",
    requestId: `request-${id}`,
    approvalState: id % 2 === 0 || undecided.includes(id) ? null : "approved",
    sourceCommitHash: null,
    commitHash: null,
    isCompactionSummary: null,
  }));
  const tools = ["read_file", "write_file", "read_chat"];
  const messages = await buildConversation(rows, {
    reader: {
      hasTool: (name) => tools.includes(name),
      writesTags: false,
      needsThoughts: false,
      model: "own",
      ...reader,
    },
    maxEarlierTurns: 3,
    presentPrompt: async (text) => user(text),
    own: { id: texts.length - 1, message: user(texts.at(-1)!) },
  });
  return messages.map(({ role, content }) => ({ role, content }) as ModelMessage);
}

function toolCall(id: string, tool: string, input: object, output?: string, end = ""): string {
  const element = (kind: string, body: string, more = "") =>
    `<velkrin-studio-mcp-tool-${kind} server="" tool="${tool}" call-id="${id}"${more}>\n${body}\n</velkrin-studio-mcp-tool-${kind}>\n`;
  const call = element("call", JSON.stringify(input));
  return output === undefined ? call : call + element("result", escapeXmlText(output), end);
}

const reminder = (...outcomes: string[]) =>
  `\n\n<system-reminder>\n${["Today is Monday, 5 January 2026.", ...outcomes].join("\n")}\n</system-reminder>`;

test("earlier tool calls are sent as calls, and the texts of files as what became of them", async () => {
  const input = { file_path: "a.tsx" };
  const long = { file_path: "b.ts", content: "x".repeat(2000) };
  const answer = [
    "<think>Hm</think>I look.",
    toolCall("a", "read_file", input, "<p>&lt;</p>"),
    toolCall("b", "write_file", long, "Nothing was done.", ' is-error="true"'),
    toolCall("c", "write_file", long, "Wrote b.ts (2000 bytes)."),
    "Ready.",
    toolCall("cut-off", "read_file", {}),
  ].join("");
  const call = { toolCallId: "a", toolName: "read_file" };
  expect(await conversation(["Go", answer, "More"])).toEqual([
    user(`Go${reminder()}`),
    {
      role: "assistant",
      content: [
        { type: "text", text: "I look." },
        { type: "tool-call", ...call, input },
      ],
    },
    {
      role: "tool",
      content: [{ type: "tool-result", ...call, output: { type: "text", value: "<p>&lt;</p>" } }],
    },
    assistant("Ready."),
    user(
      `More${reminder("Done in your last answer: write_file b.ts failed: Nothing was done. Wrote b.ts (2000 bytes).")}`,
    ),
  ]);

  // Build mode has no tools, and another model may refuse these ids.
  const inBuildMode = await conversation(["Go", answer, "More"], { hasTool: () => false });
  expect(inBuildMode[1]).toEqual(assistant("I look.\n\nReady."));
  expect(JSON.stringify(await conversation(["Go", answer, "More"], { model: "other" }))).toMatch(
    /"toolCallId":"(\w{9})".*"toolCallId":"\1"/,
  );
});

test("a model that can restore files is told how to take its answer back", async () => {
  const change = toolCall("a", "search_replace", { file_path: "a.ts" }, "Applied edit to a.ts.");
  const look = toolCall("b", "read_file", { file_path: "a.ts" }, "one");
  const prompts = async (tools: string[]) =>
    (
      await conversation(["Edit", change, "Look", look, "Undo"], {
        hasTool: (name: string) => tools.includes(name),
      })
    )
      .filter(({ role }) => role === "user")
      .map(({ content }) => /git_restore_file: ([\w-]+)/.exec(JSON.stringify(content))?.[1]);
  const tools = ["read_file", "search_replace"];
  expect(await prompts(tools)).toEqual([undefined, undefined, undefined]);
  const told = [undefined, "before-request-1", undefined];
  expect(await prompts([...tools, "git_restore_file"])).toEqual(told);
});

test("the user's next message tells what became of the tags in an answer", async () => {
  const write = (text: string) =>
    `<velkrin-studio-write path="a.ts">${text}</velkrin-studio-write>`;
  const failure =
    '<velkrin-studio-output type="error" message="Not installed">No &lt;net&gt;</velkrin-studio-output>';
  const texts = ["1", write("short"), "2", write("x".repeat(2000)), "3", failure, "4"];
  expect(await conversation(texts, { writesTags: true })).toEqual([
    user(`1${reminder()}`),
    assistant(write("short")),
    user(`2${reminder()}`),
    assistant("Done."),
    user(`3${reminder("Carried out from your last answer: wrote a.ts (2000 characters).")}`),
    assistant("Done."),
    user(`4${reminder("Not installed: No <net>")}`),
  ]);
});

test.each([
  ["a little too long", 1801, [6, 9]],
  ["very long", 9000, [3, 6, 9]],
])("results that are %s are shortened where it pays", async (_name, length, cuts) => {
  const texts = Array.from({ length: 19 }, (_, index) =>
    index % 2 === 0 ? `Prompt ${index / 2}` : toolCall("a", "read_file", {}, "x".repeat(length)),
  );
  const requests = await Promise.all(
    Array.from({ length: 10 }, async (_, turn) =>
      JSON.stringify(await conversation(texts.slice(0, turn * 2 + 1))).slice(0, -1),
    ),
  );
  const isCut = (turn: number) => turn > 0 && !requests[turn]!.startsWith(requests[turn - 1]!);
  expect([...requests.keys()].filter(isCut)).toEqual(cuts);
  const last = requests[9]!;
  expect(last).toMatch(/began with the request:\\n\\nPrompt 0\\n.*`read_chat`.*Prompt 6/);
  expect(last).not.toContain("Prompt 5");
  expect(last.match(/chars from earlier turn omitted/g)).toHaveLength(2);
});

test("a transcript holds all prompts, and answers without the texts of files while there is room", () => {
  const written = toolCall("a", "write_file", { file_path: "a.ts", content: "secret" }, "Wrote.");
  const messages = [
    user("One"),
    assistant(`${written}Ready.`),
    user("Two"),
    assistant("x".repeat(99)),
  ];
  expect(formatTranscript(messages)).toContain(
    '<message role="assistant">[write_file {"file_path":"a.ts"}]\nReady.</message>',
  );
  expect(formatTranscript(messages, 140)).toMatch(/One.*\[This answer is left out.\].*Two.*xxx/s);

  const pasted = [user(`Long${"a".repeat(9000)}end`), assistant("b".repeat(99)), user("Short")];
  const short = formatTranscript(pasted, 1000);
  expect(short).toMatch(/Longa+\n\[\d+ characters are left out here.\]\na+end.*Short/s);
  expect(short.length).toBeLessThan(1200);
});

test("of undecided changes, only those that are still offered are said to wait", async () => {
  const sql = "<velkrin-studio-execute-sql>DROP TABLE a</velkrin-studio-execute-sql>";
  const file = '<velkrin-studio-write path="a.ts">a</velkrin-studio-write>';
  const texts = ["Go", sql, "More", sql + file, "More", file, "More"];
  const waits = async (undecided: number[]) =>
    (await conversation(texts, {}, undecided))
      .filter(({ role }) => role === "user")
      .slice(1)
      .map(({ content }) => JSON.stringify(content).includes("They still can"));
  expect(await waits([1, 3, 5])).toEqual([true, true, false]);
  expect(await waits([1, 3])).toEqual([true, false, false]);
});
