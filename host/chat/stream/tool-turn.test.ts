/*
 * Runs whole chat turns against a scripted model and checks what the tools did. Replies are queued
 * in order and each model request takes the next one, so the number of requests shows whether a
 * turn went on or stopped. The outcome is read from three sides: what the model was sent, what the
 * stored answer says, and what lies in the app's folder. Questions to the user are answered
 * through the window's contracts while the turn is still waiting.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { userInputContracts, type UserInputResponse } from "#bridge/contracts/user-input.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { TestChat } from "#testing/chat.ts";
import { startTurnHost } from "../test-support/turn-host.ts";
import { userInputService } from "../user-input/index.ts";

const { model, host, openChat, sentText } = startTurnHost();

// Consents are emptied before each test. Otherwise an "always" that one test stores would let the
// command of the next run without the question it waits for.
beforeEach(() => writeSettings({ defaultChatMode: "local-agent", agentToolConsents: {} }));

const pending = () => host.window.request(userInputContracts.getPending, undefined);

/**
 * Waits until exactly one question is pending and is of the kind that the response answers, since
 * the array match also compares the length. Only then is its request id read. With two questions
 * open at once this would time out.
 */
async function respond(response: UserInputResponse): Promise<void> {
  await expect.poll(pending).toMatchObject([{ descriptor: { kind: response.kind } }]);
  const { requestId } = (await pending())[0]!.descriptor;
  await host.window.request(userInputContracts.respond, { requestId, response });
}

/**
 * The id stays "1", so a later call changes the status of the same item instead of adding another.
 */
const todos = (status: string) => ({
  tools: { update_todos: { todos: [{ id: "1", content: "Add a cart", status }] } },
});
/**
 * The command leaves a file named "ran" in the app's folder, which is how the tests see whether it
 * was carried out.
 */
const command = { tools: { execute_command: { command: "touch", args: ["ran"] } } };

// A server may name the end "tool_calls" although the arguments break off. Both reasons have to
// lead to the same result, so the unfinished JSON must be noticed as well as the reason.
test.each(["tool_calls", "length"])(
  "a call that the output limit has cut (%s) is told to the model, and does nothing",
  async (reason) => {
    const { app, chat } = await openChat();
    const cut = model.stream("Writing");
    // The string and the object are left open, so these arguments cannot be parsed. Writing the
    // part that did arrive would leave half a file.
    cut.endWithToolCall("write_file", '{"file_path": "a.ts", "content": "export const', reason);
    model.reply("Later");
    expect(await chat.send("Write")).toMatchObject({ outcome: "completed", updatedFiles: false });
    expect(JSON.stringify(model.requests.at(-1))).toContain(
      "Your output limit was reached, so write_file has done nothing",
    );
    // Error names of the AI SDK begin with this prefix. The model is told what went wrong, but the
    // user's answer must not show the raw error.
    expect(await chat.answer()).not.toContain("AI_");
    expect(app.git("status", "--porcelain")).toBe("");
  },
);

// The counterpart of the cut call: when the arguments are complete, the reason for the end does
// not matter, not even one outside the usual set.
test.each([
  ["after which the output limit was reached", "length"],
  ["after which the server names the end in its own way", "eos_token"],
])("a whole call, %s, is carried out", async (_, reason) => {
  const { app, chat } = await openChat();
  const write = { file_path: "a.ts", content: "1" };
  model.stream("Writing").endWithToolCall("write_file", write, reason);
  model.reply("Done");
  expect(await chat.send("Write")).toMatchObject({ outcome: "completed", updatedFiles: true });
  // Untracked means that the tool has written the file and that the turn has not committed it.
  expect(app.git("status", "--porcelain")).toBe("?? a.ts");
});

test("calls that a local model writes into its text are carried out, or answered as wrong ones", async () => {
  const { chat, app } = await openChat();
  const call = (text: string) => `<tool_call>\n${text}\n</tool_call>`;
  const write = (content: string) =>
    JSON.stringify({ name: "write_file", arguments: { file_path: "a.ts", content } });
  // The second notation that is understood, with elements in place of JSON. The content must
  // arrive as the two characters {} without the line breaks around them, and not as a parsed
  // object.
  const element =
    "<function=write_file>\n<parameter=file_path>\nb.ts\n</parameter>\n<parameter=content>\n{}\n</parameter>\n</function>";
  // Calls inside a code fence or inline code are quotes and stay text. Were this one carried out,
  // a.ts would hold "no" in place of "yes".
  const example = `It looks like this:\n\`\`\`\n${call(write("no"))}\n\`\`\`\nor \`<tool_call>\`.`;
  model.reply(
    `I begin.\n${call(write("yes"))}\n${call(element)}\n${call('{"name": "write_file", "arguments": {"file')}`,
    example,
    "complete",
  );
  await chat.send("Write");
  expect(readFileSync(join(app.folder, "a.ts"), "utf8")).toBe("yes");
  expect(readFileSync(join(app.folder, "b.ts"), "utf8")).toBe("{}");
  // The reply "complete" uses up the third request but does not become part of the answer, which
  // still ends with the example.
  expect(model.requests).toHaveLength(3);
  // The results of one reply go back together: the written file, and the third call, whose JSON
  // breaks off, as one that did nothing.
  expect(JSON.stringify(model.requests[1])).toMatch(/Wrote a.ts.*has done nothing/);
  const answer = await chat.answer();
  expect(answer).toMatch(/^I begin.\n<velkrin-studio-mcp-tool-call[^>]* tool="write_file"/);
  expect(answer.endsWith(example)).toBe(true);
});

// The first reply ends with a colon and no call. In the first case the extra request brings a
// write and then "Fixed.", three requests in all. In the second, "Finished." is the reply to that
// request and is kept out of the answer, which still ends with "fix it:".
test.each([
  ["goes on", [{ tools: { write_file: { file_path: "a.ts", content: "" } } }, "Fixed."], /Fixed.$/],
  ["has nothing to add", ["Finished."], /fix it:$/],
])("a model that stops after an announcement is asked once, and %s", async (_, replies, end) => {
  const { chat } = await openChat();
  model.reply("One test fails. Let me fix it:", ...replies);
  await chat.send("Test");
  expect(model.requests).toHaveLength(replies.length + 1);
  expect(await chat.answer()).toMatch(end);
});

const look = { tools: { list_files: {} } };
/**
 * A call in a JSON fence is not run. It counts as text that should have been a call, and the model
 * is asked again.
 */
const callInText = '```json\n{"name": "list_files", "arguments": {}}\n```';

// An empty reply and a call that is only text are each forgiven once, in either order, so a turn
// may contain both and still complete. A second empty reply ends it with an error. Where the
// answer already has text, the reason is appended to it; where it has none, the message for a
// missing answer takes its place.
test.each([
  ["after a tool's result and goes on", [look, "", look, "Done."], "completed", /Done\.$/],
  ["after a tool's result again", [look, "", ""], "errored", /ended without an answer\.$/],
  ["before a call that is only text", ["", callInText, look, "Done."], "completed", /Done\.$/],
  ["after a call that is only text", [callInText, "", look, "Done."], "completed", /Done\.$/],
  ["after such a call again", [callInText, "", ""], "errored", /ended without an answer\.$/],
  ["with thoughts alone", [{ reasoning: "Hm" }, "Done."], "completed", /Done\.$/],
  ["without anything", ["", ""], "errored", /^\[No response\] .*ended without an answer/],
])("a model that ends without a word is asked once: %s", async (_, replies, outcome, end) => {
  const { chat } = await openChat();
  // The spare reply must stay unused: the count below would be one higher if the turn asked once
  // more.
  model.reply(...replies, "Never asked for");
  expect(await chat.send("Look")).toMatchObject({ outcome });
  expect(model.requests).toHaveLength(replies.length);
  expect(await chat.answer()).toMatch(end);
});

// Two calls alternate, so no call equals the one directly before it. The pattern itself has to be
// recognised, and the turn ends after each call was made four times.
test("a model that makes the same calls for ever is ended", async () => {
  const { chat } = await openChat();
  const other = { tools: { read_file: { file_path: "none.ts" } } };
  model.reply(...Array.from({ length: 8 }, (_, index) => (index % 2 === 0 ? look : other)));
  expect(await chat.send("Look", { requestedChatMode: "ask" })).toMatchObject({
    outcome: "errored",
  });
  expect(model.requests).toHaveLength(8);
  expect(await chat.answer()).toContain("repeated the same calls");
});

// The empty reply after a written plan is accepted as the end. Without this exception the model
// would be asked again, and there would be three requests.
test("a plan speaks for itself", async () => {
  const { chat } = await openChat();
  const plan = { title: "Shop", summary: "A shop", plan: "Build a shop." };
  model.reply({ tools: { write_plan: plan } }, "", "Never asked for");
  const completion = await chat.send("Plan a shop", { requestedChatMode: "plan" });
  expect([completion.outcome, model.requests.length]).toEqual(["completed", 2]);
});

// Input tokens are summed over the steps, 100 + 120 = 220. The total is that of the largest single
// request: 100 + 10 = 110 against 120 + 5 = 125, so 125 is kept.
test("a turn whose tools changed files says so, and counts every step", async () => {
  const { app, chat } = await openChat();
  model.reply(
    {
      tools: { write_file: { file_path: "a.ts", content: "" } },
      usage: { input: 100, output: 10 },
    },
    { text: "Written", usage: { input: 120, output: 5 } },
  );
  expect(await chat.send("Write")).toMatchObject({ outcome: "completed", updatedFiles: true });
  expect(app.git("status", "--porcelain")).toBe("?? a.ts");
  expect((await chat.load()).messages[1]).toMatchObject({
    content: expect.stringMatching(
      /^<velkrin-studio-mcp-tool-call server="" tool="write_file".*Written$/s,
    ),
    inputTokens: 220,
    totalTokens: 125,
  });
});

// Two requests are used before the first reminder, so the third carries it. In the first case work
// follows, and the model may still close with "Done": 2 + 3 = 5. In the second it only marks the
// item as done, and the turn ends there. "Tired" brings no progress and ends it too. In the last
// case a second reminder follows "Soon", but none follows "Later".
test.each([
  ["until they are done", [{ tools: { list_files: {} } }, todos("completed"), "Done"], 5],
  ["to be marked as done", [todos("completed"), "Never asked for"], 3],
  ["once if nothing happens", ["Tired"], 3],
  ["at most twice", [todos("in_progress"), "Soon", todos("pending"), "Later"], 6],
])("unfinished to-dos continue the turn %s", async (_, replies, requests) => {
  const { chat } = await openChat();
  model.reply(todos("pending"), "Stopping", ...replies);
  await chat.send("Work");
  expect(model.requests).toHaveLength(requests);
  expect(model.requests[2]?.messages.at(-1)?.content).toContain("- [pending] (1) Add a cart");
});

// When the model stops, the new page is not yet imported by App.tsx. As a to-do is still open, the
// fourth request carries the reminder of it, and the import follows as part of that work. Three
// requests up to "Stopping" and three after it make six.
test("what unfinished to-dos will bring is not asked for", async () => {
  const app = `import Index from "./pages/Index";`;
  const { chat } = await openChat({ "src/App.tsx": app });
  const page = { file_path: "src/pages/Cart.tsx", content: "1" };
  const route = { file_path: "src/App.tsx", search: app, replace: `import "./pages/Cart";` };
  model.reply(todos("pending"), { tools: { write_file: page } }, "Stopping");
  model.reply({ tools: { search_replace: route } }, todos("completed"), "Done", "Never asked for");
  await chat.send("Work");
  expect(model.requests).toHaveLength(6);
  expect(model.requests[3]?.messages.at(-1)?.content).toContain("- [pending] (1) Add a cart");
});

// The question mark is not at the end of any of these replies: one stands before closing
// asterisks, one is full-width, and the Armenian one stands inside a word. Each has to be
// recognised, or the reminder would talk over the question to the user.
test.each([
  "Is it for **children or adults?** I go on then.",
  "是给孩子还是大人用的？我随后继续。",
  "Ո՞ւմ համար է։ Հետո կշարունակեմ։",
])("to-dos wait while the model asks the user something: %s", async (question) => {
  const { chat } = await openChat({ "src/App.tsx": `import Index from "./pages/Index";` });
  const page = { file_path: "src/pages/Cart.tsx", content: "1" };
  model.reply(todos("pending"), { tools: { write_file: page } }, question, "Never asked for");
  await chat.send("Work");
  expect(model.requests).toHaveLength(3);
});

// The limit is reached with one reply left over, so 50 requests show that the turn stopped by
// itself.
test("a turn that uses up its steps says so and pauses the queue", async () => {
  writeSettings({ maxToolCallSteps: 50 });
  const { chat } = await openChat();
  // Each query differs, since the same call over and over would end the turn as a repetition
  // before the limit.
  model.reply(...Array.from({ length: 51 }, (_, i) => ({ tools: { grep: { query: `${i}` } } })));
  const turn = await chat.submit("Work");
  // Sent while the first turn is running, so it waits in the queue. It must still be there
  // afterwards, because the turn that ran out of steps pauses the queue.
  await chat.submit("Queued");
  expect(await chat.completionOf(turn)).toMatchObject({ pausePromptQueue: true });
  expect(await chat.answer()).toMatch(/<velkrin-studio-step-limit steps="50" limit="50">[^>]*>$/);
  expect(chat.snapshot).toMatchObject({
    phase: "idle",
    queuePaused: true,
    queue: [{ prompt: "Queued" }],
  });
  expect(model.requests).toHaveLength(50);
});

test("a tool waits for its consent, and an 'always' is stored", async () => {
  const { app, chat } = await openChat();
  model.reply(command, "Ran");
  // Submitting does not wait for the end of the turn, which cannot come before the question is
  // answered.
  const turn = await chat.submit("Run");
  await respond({ kind: "agent-consent", decision: "accept-always" });
  await chat.completionOf(turn);
  expect(existsSync(join(app.folder, "ran"))).toBe(true);
  expect(readSettings().agentToolConsents).toEqual({ execute_command: "always" });
});

// Three things must hold after the cancel: the question is gone, the command has not run, and the
// next request tells the model so. Without the last, the model could take its call for done.
test("a cancelled turn withdraws its question and runs nothing", async () => {
  const { app, chat } = await openChat();
  model.reply(command);
  const turn = await chat.submit("Run");
  await expect.poll(pending).toHaveLength(1);
  // The cancel comes only once the question is pending, so it meets a turn that is waiting for
  // consent.
  await chat.cancel();
  expect(await chat.completionOf(turn)).toMatchObject({ outcome: "cancelled" });
  expect([await pending(), existsSync(join(app.folder, "ran"))]).toEqual([[], false]);
  model.reply("Right.");
  await chat.send("Go on");
  expect(JSON.stringify(model.requests.at(-1))).toContain("Not run, since your last answer");
});

test("a stop tells the command that runs from the change that waits behind it", async () => {
  // With the consent given in advance, the command starts without a question and the write waits
  // behind it.
  writeSettings({ agentToolConsents: { execute_command: "always" } });
  const { chat } = await openChat();
  // Runs for ten minutes unless it is stopped, so the cancel surely finds it running.
  const long = { command: "sleep", args: ["600"] };
  model.reply({
    tools: { execute_command: long, write_file: { file_path: "a.ts", content: "1" } },
  });
  const turn = await chat.submit("Run");
  // Takes each tool's name with whatever attributes follow its call id in the text the window
  // shows last. A call that has begun has none there, so its name stands alone.
  const marks = () =>
    Array.from(
      chat.shown.at(-1)?.content.matchAll(/tool="(\w+)" call-id="[^"]*"([^>]*)/g) ?? [],
      ([, tool, mark]) => tool + mark!,
    );
  const states = ["execute_command", 'write_file not-begun="true"'];
  // Cancelling earlier could find the command not yet begun, and then both calls would be reported
  // as not run.
  await chat.until(() => marks().join() === states.join());
  await chat.cancel();
  await chat.completionOf(turn);
  model.reply("Right.");
  await chat.send("Go on");
  // The model must learn the difference: the command may have done part of its work, while the
  // write has done nothing and can simply be repeated.
  expect(JSON.stringify(model.requests.at(-1))).toMatch(
    /perhaps halfway: execute_command .*Not run, since .*: write_file /,
  );
});

// The model is shown only the words it wrote after the call, "Now th", and not the markup of the
// call that precedes them in the answer. Its "e end." is then joined without a space or line
// break.
test("an answer that is cut soon after a call goes on after the model's own words", async () => {
  const { chat } = await openChat();
  model.stream().endWithToolCall("list_files", {});
  model.stream("Now th").end("length");
  model.reply("e end.");
  await chat.send("Look");
  expect(sentText()).toContain("after these characters:\n\n```\nNow th\n```");
  expect(await chat.answer()).toMatch(/\nNow the end\.$/);
});

// A step that is cut off reports no usage, so its 400 characters are estimated as 100 tokens. With
// no finished step the input stays unknown and is stored as null. With one, the estimate is added
// to what was reported: 10 + 100 = 110.
test.each([
  ["only", undefined, { inputTokens: null, outputTokens: 100 }],
  ["last", { prompt_tokens: 100, completion_tokens: 10 }, { inputTokens: 100, outputTokens: 110 }],
])("a cancelled answer counts what its %s step had written", async (which, usage, counts) => {
  const { chat } = await openChat();
  // The output limit makes the turn go on with another request, so the cancelled step is the
  // second one and the first has already reported its usage.
  if (which === "last") model.stream("Now th").end("length", usage);
  model.stream("x".repeat(400));
  const turn = await chat.submit("Look");
  // Waits until the text has arrived, as a cancel before that would leave nothing to estimate.
  await chat.until(() => chat.shown.at(-1)?.content.includes("xxx"));
  await chat.cancel();
  await chat.completionOf(turn);
  const { messages, title } = await chat.load();
  expect(messages[1]).toMatchObject(counts);
  // The next prompt may only say "Continue".
  expect(title).toBe("Look");
});

test("the answers of a questionnaire reach the model", async () => {
  const { chat } = await openChat();
  const questions = [{ id: "color", type: "text", question: "Which color?" }];
  model.reply({ tools: { planning_questionnaire: { questions } } }, "Thanks");
  const turn = await chat.submit("Ask me");
  // Answers are keyed by the id of the question, here "color".
  await respond({ kind: "questionnaire", answers: { color: "Teal" } });
  await chat.completionOf(turn);
  expect(sentText()).toContain("Teal");
});

// In both turns the card has to stand directly behind the tag of the call that wrote it. The first
// turn takes two requests, the second only one, because exit_plan ends the turn without asking the
// model for a closing word.
test("a tool can write a card into the answer and end the turn", async () => {
  const { chat } = await openChat();
  const plan = { title: "Cart", summary: "A cart", plan: "1. Add it" };
  model.reply({ tools: { write_plan: plan } }, "Well?", {
    tools: { exit_plan: { confirmation: true } },
  });
  await chat.send("Plan", { requestedChatMode: "plan" });
  expect(await chat.answer()).toMatch(/tool-call>\n<velkrin-studio-write-plan /);
  await chat.send("Yes", { requestedChatMode: "plan" });
  expect(await chat.answer()).toMatch(/tool-call>\n<velkrin-studio-exit-plan/);
  expect(model.requests).toHaveLength(3);
  await host.window.request(chatContracts.deleteChat, chat.id);
});

test("a database that an answer asks for, and is connected after a restart, is followed up", async () => {
  const { chat } = await openChat();
  model.reply("<velkrin-studio-add-integration></velkrin-studio-add-integration>", "Tables");
  // Build mode is requested although the default is local-agent, so that the follow-up can be seen
  // to keep the mode of the chat.
  await chat.send("Add logins", { requestedChatMode: "build" });
  expect(await pending()).toHaveLength(1);
  // Plays the restart. The question has to come back when a window opens the chat again, where it
  // is read anew.
  userInputService.dispose();
  await TestChat.open(host.openWindow(), chat.id);
  const { requestId } = (await pending())[0]!.descriptor;
  await respond({ kind: "integration", provider: "neon", completed: true });
  // The follow-up turn has the id of the answered request as its intent id, which is how the test
  // can wait for a turn it did not send itself.
  await chat.completionOf({ intentId: requestId });
  // The first two texts are the prompt and the answer that asked for the database. After them come
  // the prompt that the completed integration sends and its reply.
  expect((await chat.texts()).slice(2)).toEqual([
    "Continue. I have completed the neon integration.",
    "Tables",
  ]);
  expect(await pending()).toEqual([]);
  // In the chat's own mode.
  expect(model.requests.at(-1)?.tools).toBeUndefined();
});
