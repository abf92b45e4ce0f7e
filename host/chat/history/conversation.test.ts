/*
 * Checks what a model gets to read of a stored chat, as messages of a request and as a transcript
 * for a summary. The helpers build rows from plain texts, write tool calls in their stored form
 * and give the reminder expected at the end of a prompt. Most tests send such a chat through
 * `buildConversation` and compare the messages, or search their JSON for what was kept, shortened
 * or told in words. The transcript tests call `formatTranscript` directly, with limits in tokens.
 */
import type { ModelMessage } from "ai";
import { expect, test } from "vitest";
import { escapeXmlText } from "#bridge/shared/escaping.ts";
import type { FileNews } from "#host/core/database/index.ts";
import { countTokens } from "#host/models/local/window.ts";
import { buildConversation, type HistoryRow } from "./conversation.ts";
import { formatTranscript } from "./transcript.ts";

const user = (content: string) => ({ role: "user" as const, content });
const assistant = (content: string) => ({ role: "assistant" as const, content });

/** Stored prompts and answers in turn; the last is the new prompt. `news` has those of prompts. */
async function conversation(
  texts: string[],
  reader = {},
  undecided: number[] = [],
  news: Record<number, FileNews> = {},
): Promise<ModelMessage[]> {
  // The index is the id and decides the role: 0, 2, 4 are prompts and 1, 3, 5 answers, so
  // `request-1` belongs to the first answer. Answers count as approved unless their index is in
  // `undecided`. The month is counted from zero, and the date must agree with the one in
  // `reminder`.
  const rows = texts.map((content, id): HistoryRow => ({
    id,
    role: id % 2 === 0 ? "user" : "assistant",
    content,
    createdAt: new Date(2026, 0, 5, 9, 30),
    model: "own",
    requestId: `request-${id}`,
    approvalState: id % 2 === 0 || undecided.includes(id) ? null : "approved",
    sourceCommitHash: null,
    commitHash: null,
    isCompactionSummary: null,
    knownFiles: news[id] ?? null,
  }));
  // A test that needs other tools passes its own `hasTool`, which replaces this list as a whole.
  const tools = ["grep", "read_file", "write_file", "read_chat"];
  const messages = await buildConversation(rows, {
    reader: {
      hasTool: (name) => tools.includes(name),
      writesTags: false,
      needsThoughts: false,
      model: "own",
      ...reader,
    },
    maxEarlierTurns: 3,
    // Names the request, so that a test sees for which answer this was asked.
    describeUnreportedCalls: ({ requestId }) => [`Already done in ${requestId}.`],
    presentPrompt: async (text) => user(text),
    own: { id: texts.length - 1, message: user(texts.at(-1)!) },
  });
  // Drops all other fields, so that the expectations need to give only these two.
  return messages.map(({ role, content }) => ({ role, content }) as ModelMessage);
}

/**
 * Without an output only the call is written, as in an answer that ended before the result. `end`
 * goes into the opening tag of the result, where a failure is marked.
 */
function toolCall(id: string, tool: string, input: object, output?: string, end = ""): string {
  const element = (kind: string, body: string, more = "") =>
    `<velkrin-studio-mcp-tool-${kind} server="" tool="${tool}" call-id="${id}"${more}>\n${body}\n</velkrin-studio-mcp-tool-${kind}>\n`;
  const call = element("call", JSON.stringify(input));
  // Only the result is escaped. The input stays plain JSON, which is how a stored call is parsed.
  return output === undefined ? call : call + element("result", escapeXmlText(output), end);
}

/**
 * The outcomes follow the date, a line for each, and without any the date stands alone.
 */
const reminder = (...outcomes: string[]) =>
  `\n\n<system-reminder>\n${["Today is Monday, 5 January 2026 at 09:30.", ...outcomes].join("\n")}\n</system-reminder>`;

test("an answer is sent as it was, or to a model without its tools as what became of it", async () => {
  const read = { file_path: "a.tsx" };
  const long = { file_path: "b.ts", content: "x".repeat(2000) };
  // A success, a failed write, a write that went through and a call without a result, with a
  // thought before them. Calls b and c have the same input, so only their results tell them apart.
  const answer = [
    "<think>Hm</think>I look.",
    toolCall("a", "read_file", read, "<p>&lt;</p>"),
    toolCall("b", "write_file", long, "Nothing was done.", ' is-error="true"'),
    toolCall("c", "write_file", long, "Wrote b.ts (2000 bytes)."),
    "Ready.",
    toolCall("cut-off", "read_file", {}),
  ].join("");
  // The call without a result cannot be sent as a call, so the next prompt tells of it.
  const cut = "Cut off in your last answer, perhaps halfway: read_file {}";
  const call = (toolCallId: string, toolName: string, input: object) => ({
    type: "tool-call",
    toolCallId,
    toolName,
    input,
  });
  const result = (toolCallId: string, toolName: string, value: string) => ({
    role: "tool",
    content: [{ type: "tool-result", toolCallId, toolName, output: { type: "text", value } }],
  });
  // The thought is gone, as this reader needs none. Each call had its result before the next one
  // began, so each gets an assistant message of its own, followed by a tool message.
  expect(await conversation(["Go", answer, "More"])).toEqual([
    user(`Go${reminder()}`),
    {
      role: "assistant",
      content: [{ type: "text", text: "I look." }, call("a", "read_file", read)],
    },
    result("a", "read_file", "<p>&lt;</p>"),
    { role: "assistant", content: [call("b", "write_file", long)] },
    result("b", "write_file", "Nothing was done."),
    { role: "assistant", content: [call("c", "write_file", long)] },
    result("c", "write_file", "Wrote b.ts (2000 bytes)."),
    assistant("Ready."),
    user(`More${reminder(cut)}`),
  ]);

  // Without tools only the prose is left of the answer. Of the results, just the successful write
  // is told: the read changed nothing, and the failed write did nothing.
  const inBuildMode = await conversation(["Go", answer, "More"], { hasTool: () => false });
  expect(inBuildMode.slice(1)).toEqual([
    assistant("I look.\n\nReady."),
    user(`More${reminder("Done in your last answer: Wrote b.ts (2000 bytes).", cut)}`),
  ]);
  // Another model may refuse these ids.
  expect(JSON.stringify(await conversation(["Go", answer, "More"], { model: "other" }))).toMatch(
    /"toolCallId":"(\w{9})".*"toolCallId":"\1"/,
  );
});

test.each([
  ["execute_command", "", "Cut off in your last answer, perhaps halfway"],
  ["spawn_subagent", "", "Cut off in your last answer, perhaps halfway"],
  ["execute_command", ' not-begun="true"', "Not run, since your last answer was stopped before"],
  ["planning_questionnaire", "", "Asked in your last answer, which ended before a reply"],
])("the model hears how a call without a result ended: %s%s", async (tool, mark, told) => {
  const call = toolCall("a", tool, { command: "make" });
  // Only the first `>` is replaced, which ends the opening tag, so the mark becomes an attribute
  // of the call.
  const answer = `I build.${call.replace(">", `${mark}>`)}`;
  // Of these tools, only the subagent has its work looked up through `describeUnreportedCalls`.
  const done = tool === "spawn_subagent" ? ["Already done in request-1."] : [];
  expect(await conversation(["Go", answer, "More"])).toEqual([
    user(`Go${reminder()}`),
    assistant("I build."),
    user(`More${reminder(`${told}: ${tool} {"command":"make"}`, ...done)}`),
  ]);
});

test("what an answer did is told together with what others have changed since", async () => {
  // Both writes of the answer have the id "a", so each result must go to the latest call before
  // it.
  const write = (path: string) =>
    toolCall("a", "write_file", { file_path: path, content: "1" }, `Wrote ${path}.`);
  // The key is the index of the prompt that brings the news, here the first "More". The last
  // prompt must not repeat it.
  const news = { 2: { texts: { "a.ts": "changed" }, note: "The user has changed a.ts." } };
  const texts = ["Go", write("./a.ts") + write("b.ts"), "More", "No.", "More"];
  const sent = await conversation(texts, { hasTool: () => false }, [], news);
  expect(sent.filter(({ role }) => role === "user")).toEqual([
    user(`Go${reminder()}`),
    user(
      `More${reminder("Done in your last answer: Wrote ./a.ts. Wrote b.ts.", "The user has changed a.ts.")}`,
    ),
    user(`More${reminder()}`),
  ]);
});

test("of each file only the newest text stays, with the edits since, and it stays whole", async () => {
  const file = (path: string) => ({ file_path: path });
  // The label before the long tail tells which text survived.
  const long = (text: string) => `${text} ${"x".repeat(3000)}`;
  const first = [
    toolCall("a", "read_file", file("a.ts"), long("a1")),
    toolCall("b", "write_file", { ...file("a.ts"), content: long("a2") }, "Wrote a.ts."),
    toolCall("c", "search_replace", { ...file("./a.ts"), replace: "a3" }, "Applied."),
    toolCall("d", "read_file", file("old.ts"), long("b1")),
    toolCall("e", "read_file", file("c.ts"), long("c1")),
    toolCall("f", "grep", { query: "x" }, long("d1")),
  ].join("");
  const second = [
    toolCall("g", "rename_file", { from: "old.ts", to: "b.ts" }, "Renamed."),
    toolCall("h", "read_file", file("b.ts"), long("b2")),
    toolCall("i", "read_file", { ...file("c.ts"), start_line_one_indexed: 9 }, long("c2")),
  ].join("");
  const tools = ["read_file", "write_file", "search_replace", "rename_file", "grep"];
  // A label counts only with all 3000 letters behind it, so a shortened text is missing from the
  // list just like a removed one. The edit a3 is short and is found by itself.
  const names = async (texts: string[], without = "") =>
    JSON.stringify(
      await conversation(texts, {
        hasTool: (one: string) => tools.includes(one) && one !== without,
      }),
    ).match(/\b[abcd]\d(?= x{3000})|a3/g);
  // The short turns at the start make the chat long enough for older texts to be dropped at prompt
  // 7, but not yet at prompt 6.
  const texts = ["1", "Yes.", "2", "Yes.", "3", "Yes.", "4", first, "5", second];
  const all = ["a1", "a2", "a3", "b1", "c1", "d1", "b2", "c2"];
  expect(await names([...texts, "6"])).toEqual(all);
  // The write a2 replaces a1, and b2 replaces b1. The search result d1 is no text of a file, so it
  // is shortened like other old results.
  expect(await names([...texts, "6", "Yes.", "7"])).toEqual(["a2", "a3", "c1", "b2", "c2"]);
  // Who can't write is told in words of what was written, and must not take an older text for it.
  expect(await names([...texts, "6"], "write_file")).toEqual(["a3", "c1", "d1", "b2", "c2"]);
});

test("a model that can restore files is told how to take its answer back", async () => {
  // Only the first answer changes a file. So only the prompt after it may offer a way back, and
  // the one after the mere read may not.
  const change = toolCall("a", "search_replace", { file_path: "a.ts" }, "Applied edit to a.ts.");
  const look = toolCall("b", "read_file", { file_path: "a.ts" }, "one");
  const prompts = async (tools: string[]) =>
    (
      await conversation(["Edit", change, "Look", look, "Undo"], {
        hasTool: (name: string) => tools.includes(name),
      })
    )
      .filter(({ role }) => role === "user")
      .map(
        ({ content }) =>
          /answer, for git_restore_file: ([\w-]+)/.exec(JSON.stringify(content))?.[1],
      );
  // The tool for restoring is still missing here, so no prompt may mention it.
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
  const cut = 'Now:<velkrin-studio-write path="b.ts">\nexport\n\n[Response cancelled by user]';
  const long = write("x".repeat(2000));
  // The short write is within the 300 characters up to which a written file is repeated, and the
  // long one is not. The third answer adds a failure, and the last breaks off inside its tag.
  const texts = ["1", write("short"), "2", long, "3", long + failure, "4", cut, "5"];
  const partly =
    "Asked for in your last answer, and carried out but for the failures below: wrote a.ts (2000 characters).";
  // An answer that consisted of nothing but a removed tag is sent as "OK.", so that prompts and
  // answers still alternate. The repeated short write needs no outcome, since the model sees it.
  expect(await conversation(texts, { writesTags: true })).toEqual([
    user(`1${reminder()}`),
    assistant(write("short")),
    user(`2${reminder()}`),
    assistant("OK."),
    user(`3${reminder("Carried out from your last answer: wrote a.ts (2000 characters).")}`),
    assistant("OK."),
    user(`4${reminder(partly, "Not installed: No <net>")}`),
    assistant("Now:\n\n[Response cancelled by user]"),
    user(`5${reminder("Cut off before its end, so nothing of it was done: write b.ts")}`),
  ]);
});

test.each([
  ["a little too long", 1801, [6, 9]],
  ["very long", 9000, [3, 6, 9]],
])("results that are %s are shortened where it pays", async (_name, length, cuts) => {
  // Ten prompts, 0 to 9, with nine answers between them that each hold one search result.
  const texts = Array.from({ length: 19 }, (_, index) =>
    index % 2 === 0 ? `Prompt ${index / 2}` : toolCall("a", "grep", {}, "x".repeat(length)),
  );
  // Every turn sends the chat up to its own prompt. The closing bracket of the JSON is cut off,
  // since otherwise no request could begin with the one before it.
  const requests = await Promise.all(
    Array.from({ length: 10 }, async (_, turn) =>
      JSON.stringify(await conversation(texts.slice(0, turn * 2 + 1))).slice(0, -1),
    ),
  );
  // A request that only adds to the previous one starts with the same text. Where it does not,
  // earlier messages were rewritten, which may happen only at the listed turns.
  const isCut = (turn: number) => turn > 0 && !requests[turn]!.startsWith(requests[turn - 1]!);
  expect([...requests.keys()].filter(isCut)).toEqual(cuts);
  const last = requests[9]!;
  // Of the earlier turns, the last three, 6 to 8, are still sent as messages. The prompts before
  // them are only listed, and of the three results left, two are shortened.
  expect(last).toMatch(
    /began with the request:\\n\\nPrompt 0\\n.*\\n- Prompt 4\\n- Prompt 5\\n.*`read_chat`.*Prompt 6/,
  );
  expect(last.match(/chars from earlier turn omitted/g)).toHaveLength(2);
});

test("a long conversation tells how many prompts it leaves out", async () => {
  const texts = Array.from({ length: 81 }, (_, index) =>
    index % 2 ? "Done" : `Prompt ${index / 2}`,
  );
  const sent = JSON.stringify(await conversation(texts));
  // The first prompt is quoted and the list goes on with a later one, so the count must cover
  // those between: if Prompt 21 came next, it would have to be 20.
  const [, first, count, next] =
    /Prompt (0)\\n\\nThen the user wrote (\d+) .*?:\\n- Prompt (\d+)/.exec(sent) ?? [];
  expect([first, count]).toEqual(["0", String(Number(next) - 1)]);
});

test("a transcript holds all prompts, and answers without the texts of files while there is room", () => {
  const written = toolCall("a", "write_file", { file_path: "a.ts", content: "secret" }, "Wrote.");
  const messages = [
    user("/implement-plan=shop"),
    assistant(`${written}Ready.`),
    user("Two"),
    assistant("x".repeat(99)),
  ];
  // The input keeps its path but loses the content, and the result is not shown.
  expect(formatTranscript(messages)).toContain(
    '<message role="assistant">[write_file {"file_path":"a.ts"}]\nReady.</message>',
  );
  expect(formatTranscript(messages)).toContain(
    ">Please implement the plan in `.velkrinStudio/plans/shop.md`.<",
  );
  // With room for so few tokens the older answer gives way to a note, while both prompts and the
  // last answer stay.
  expect(formatTranscript(messages, 56)).toMatch(/shop.*\[This answer is left out.\].*Two.*xxx/s);

  // A pasted prompt is too long itself, so it loses its middle and keeps its beginning and end. At
  // four letters a token, 280 tokens are 1120 characters, which leaves little room below 1200.
  const pasted = [user(`Long${"a".repeat(9000)}end`), assistant("b".repeat(99)), user("Short")];
  const short = formatTranscript(pasted, 280);
  expect(short).toMatch(/Longa+\n\[\d+ characters are left out here.\]\na+end.*Short/s);
  expect(short.length).toBeLessThan(1200);
});

test("a transcript that must be short keeps the last summary, and what stands beside a very long answer", () => {
  const stored =
    '<velkrin-studio-compaction title="a">The user wants metres.</velkrin-studio-compaction>';
  const summary = { ...assistant(stored), isCompactionSummary: true };
  // Each answer has 453 letters, about 113 tokens. Both together exceed the limit of 200, so the
  // older one must go, but not the summary.
  const answers = ["Old", "New"].flatMap((name) => [
    user(`Ask ${name}`),
    assistant(`${name}${"a".repeat(450)}`),
  ]);
  const compacted = formatTranscript([summary, ...answers], 200);
  expect(compacted).toMatch(
    />The user wants metres.<.*Ask Old.*\[This answer is left out.\].*Ask New.*>Newa/s,
  );

  const long = [user("One"), assistant("Built the shop, with a cart."), user("Two")];
  // The last answer has about 1250 tokens and is cut in its middle, instead of pushing out the
  // short one before it.
  expect(formatTranscript([...long, assistant(`Sold${"b".repeat(5000)}`)], 280)).toMatch(
    /Built the shop.*Soldb+\n\[\d+ characters/s,
  );
  const short = [user("One"), assistant("The total of all invoices is 970 euros."), user("Two")];
  const lists = ["a", "b", "c"].map((letter) => assistant(letter.repeat(9000)));
  // Each list has about 2250 tokens, so 3000 hold only one in full. The newest stays, and so does
  // the short answer, although it is older than the lists.
  expect(formatTranscript([...short, ...lists], 3000)).toMatch(/970 euros.*left out.*>ccc/s);
  // A Chinese character has about one token, as four letters do.
  const mixed = [user("问".repeat(9000)), assistant("a".repeat(90_000)), assistant("Ready.")];
  // Counted in tokens, as a limit by characters would let the Chinese prompt take about four times
  // its share.
  expect(countTokens(formatTranscript(mixed, 3000))).toBeLessThan(3100);
});

test("of undecided changes, only those that are still offered are said to wait", async () => {
  const sql = "<velkrin-studio-execute-sql>DROP TABLE a</velkrin-studio-execute-sql>";
  const file = '<velkrin-studio-write path="a.ts">a</velkrin-studio-write>';
  const texts = ["Go", sql, "More", sql + file, "More", file, "More"];
  // Gives one value for each prompt after the first, so each stands for the answer right before
  // it. The words searched for occur only in the verdict for changes that can still be approved.
  const waits = async (undecided: number[]) =>
    (await conversation(texts, {}, undecided))
      .filter(({ role }) => role === "user")
      .slice(1)
      .map(({ content }) => JSON.stringify(content).includes("They still can"));
  expect(await waits([1, 3, 5])).toEqual([true, true, false]);
  // Once the last answer is approved, the one with SQL and a file no longer waits, while the one
  // with SQL alone still does.
  expect(await waits([1, 3])).toEqual([true, false, false]);
});
