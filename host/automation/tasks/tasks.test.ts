/*
 * Runs tasks from start to end against a test host whose model gives scripted answers, and checks
 * what is left in the task row, the chat and the requests that reached the model. Replies are
 * queued before the run that uses them. A run that nobody waits for reads as completed once its
 * turn is accepted, so a test first waits for the chat to be idle, or polls, before it judges how
 * the run ended. Host and model are shared by the tests here. Some therefore switch a scheduled
 * task off at their end, so that no later pass can start it.
 */
import { eq } from "drizzle-orm";
import { expect, onTestFinished, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { mcpContracts } from "#bridge/contracts/mcp.ts";
import { lacksProject, taskContracts } from "#bridge/contracts/task.ts";
import { chatTurnLimits } from "#bridge/shared/chat-turns/request.ts";
import { startTestTurn } from "#host/agent/test-support/test-turn.ts";
import { ensureDefaultChatProject } from "#host/apps/default-chat-project.ts";
import { loadChat, updateChatRow } from "#host/chat/records/load-chat.ts";
import { findLastTurnCompletion, waitForChatActorIdle } from "#host/chat/turns/dispatch.ts";
import { holdAppStreamStarts } from "#host/chat/turns/holds.ts";
import { userInputService } from "#host/chat/user-input/index.ts";
import { chats, db, mcpServers } from "#host/core/database/index.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { TestChat } from "#testing/chat.ts";
import { startTestHost } from "#testing/host.ts";
import { scriptedModelSelection, scriptModel } from "#testing/scripted-model.ts";
import { createCard, findCard } from "../planner/cards.ts";
import { taskTools } from "../tools/tasks.ts";
import { followWorkItems } from "../turn-changes.ts";
import {
  createTask,
  deleteTask,
  findTask,
  listNewestTasks,
  loadTask,
  updateTask,
} from "./records.ts";
import { openRuns, recordInterruptedRuns, runTask } from "./run-task.ts";
import { createTaskScheduler, isTaskDue } from "./scheduler.ts";

/**
 * One object for the whole file, yet the tests count `requests` from their own start, so an index
 * such as `requests[1]` means the second request of that test.
 */
const model = scriptModel();
const host = startTestHost();

/** As the database keeps it with an answer. */
const toStored = (row: object) => JSON.parse(JSON.stringify(row)) as Record<string, unknown>;

// The second value is the age of the last run in seconds, so a negative one lies in the future.
// Five minutes are 300 seconds: at 299 the task is not due, at exactly 300 it is. A schedule of
// null or 0 is turned down before the last run is looked at.
test.each([
  [null, null, false],
  [0, null, false],
  [5, null, true],
  [5, 299, false],
  [5, 300, true],
  // The clock was ahead.
  [5, -86_400, true],
  [5, -2, false],
])("every %s minutes, last run %s seconds ago: due is %s", (scheduleMinutes, seconds, isDue) => {
  // `now` is passed as 0, so an age of 300 gives a date at -300,000 ms, just 5 * 60,000 before it.
  const lastRunAt = seconds === null ? null : new Date(-seconds * 1000);
  expect(isTaskDue({ scheduleMinutes, lastRunAt }, 0)).toBe(isDue);
});

test("a due task runs once, with its persona and its servers, and reports its answer", async () => {
  const server = db
    .insert(mcpServers)
    .values({ name: "Search", transport: "stdio", enabled: true })
    .returning()
    .get();
  const fields = { title: "News", prompt: "Find news", scheduleMinutes: 60 };
  // A twin that has never run and would be due as well. It is disabled, so the single model
  // request further down also shows that a pass skips such a task.
  createTask({ ...fields, enabled: false });
  // No server has the id 999. `listServerNames` selects the rows that exist, so the prompt names
  // Search alone and the run does not fail.
  const { id } = await host.window.request(taskContracts.createTask, {
    ...fields,
    botType: "scout",
    mcpServerIds: [server.id, 999],
  });
  const report = () => host.window.request(taskContracts.getTaskReport, id);
  expect(await report()).toMatchObject({ summary: "Never run yet.", totalTokens: 0 });

  // 40 tokens in and 2 out make the 42 that the report has to show.
  model.reply({ text: "No news", usage: { input: 40, output: 2 } });
  const scheduler = createTaskScheduler();
  // Two passes at once and a third after them must lead to one request. By the third, the last run
  // is only moments old, far from the interval of 60 minutes.
  await Promise.all([scheduler.run(), scheduler.run()]);
  await scheduler.run();

  const chatId = loadTask(id).lastChatId!;
  // A pass is over when the turn is accepted, not when it is answered, so the chat has to come to
  // rest before its messages are read.
  await waitForChatActorIdle(chatId);
  expect(model.requests).toHaveLength(1);
  const chat = await host.window.request(chatContracts.getChat, chatId);
  // The task names no project, so the run falls back to the default one. The title is the bot type
  // in capitals, then the title of the task.
  expect(chat).toMatchObject({ title: "[SCOUT] News", appId: ensureDefaultChatProject().id });
  expect(chat.messages[0]?.content).toMatch(
    /^You are the Lead Prospector[^]*servers for this task: Search\. [^\n]*\n\nTASK OBJECTIVE:\n\nFind news\n[^]*`create_planner_task`/,
  );
  expect(await report()).toMatchObject({
    status: "completed",
    outputPreview: "No news",
    totalTokens: 42,
  });
});

test("a waited run whose turn is stopped fails, and keeps what the last good run left", async () => {
  const { id } = createTask({ title: "Tidy", prompt: "Tidy up" });
  // `summarize` cuts the answer at 500 characters, so 600 show that the limit holds.
  model.reply("x".repeat(600));
  const good = await runTask(id, { waitForCompletion: true });
  expect(good.summary).toHaveLength(500);

  const stream = model.stream("Working");
  // The rejection is turned into text at once. Otherwise it would be unhandled while the test is
  // still busy stopping the turn.
  const failure = runTask(id, { waitForCompletion: true }).catch(String);
  await stream.requested;
  // A waited run gives its chat id only at its end, so the id has to be foretold. The run before
  // was completed, not failed, so this one opens a new chat, which gets the next number.
  await waitForChatActorIdle(good.chatId + 1, { cancelActive: true });
  expect(await failure).toContain("The turn was cancelled.");
  // `recordFailure` writes only the status and the summary. `lastChatId` is set when a waited run
  // succeeds, so it still points at the good one.
  expect(loadTask(id)).toMatchObject({ lastStatus: "failed", lastChatId: good.chatId });
});

test("a scheduled run whose turn fails after its start reads as failed, and waits for its interval", async () => {
  const { id } = createTask({ title: "Report", prompt: "Tell Bob", scheduleMinutes: 60 });
  model.fail(401, "Bad key");
  // The turn is accepted first, and the row reads completed for a moment. `recordLateFailure` then
  // waits for the answer and turns it into failed, hence the poll below.
  await createTaskScheduler().run();
  await expect
    .poll(() => loadTask(id))
    .toMatchObject({ lastStatus: "failed", lastResultSummary: expect.stringContaining("Bad key") });
  const { lastChatId } = loadTask(id);
  // Neither the interval nor the hour before a retry has passed since the last run, so this pass
  // must not ask the model again.
  await createTaskScheduler().run();
  expect(model.requests).toHaveLength(1);

  // No model has answered, so it is tried again within the day, in the same chat.
  // The model reads only what the user wants by now.
  updateTask(id, {
    prompt: "Tell Ann",
    scheduleMinutes: 7 * 24 * 60,
    lastRunAt: new Date(Date.now() - 3_600_000),
  });
  model.reply("All is well");
  // With a week as its interval and a last run an hour ago, the task is not due. Only
  // `mayTryAgain` can start it: the hour has just passed, and the failed run got no words from a
  // model.
  await createTaskScheduler().run();
  await waitForChatActorIdle(lastChatId!);
  expect(loadTask(id)).toMatchObject({ lastStatus: "completed", lastChatId });
  // The failed try has no answer, so `endsWithUnansweredTry` asks for a redo and the new prompt
  // takes the place of the old one. Were it added instead, the model would read both objectives.
  expect(JSON.stringify(model.requests[1])).not.toContain("Tell Bob");
  await createTaskScheduler().run();
  expect(model.requests).toHaveLength(2);
});

test("a run whose turn is refused says why, and leaves no chat", async () => {
  // The objective alone fills the limit, and the text that is composed around it takes the prompt
  // beyond.
  const { id } = createTask({ title: "Long", prompt: "x".repeat(chatTurnLimits.prompt) });
  await expect(runTask(id)).rejects.toThrow("Too big");
  expect(loadTask(id).lastResultSummary).toContain("Too big");
  // `startTurn` deletes its unused chat before it passes the error on. The title here must match
  // the one that `startTurn` composes, since the query finds the chat by it.
  expect(db.select().from(chats).where(eq(chats.title, "[CUSTOM] Long")).all()).toEqual([]);
});

test("after a failure, a run takes the project and the default model of now", async () => {
  const [before, now] = [host.addApp().id, host.addApp().id];
  const { id } = createTask({ title: "Report", prompt: "Report", projectId: before });
  // `runTask` returns with the row at completed, so the poll cannot mistake the failure of an
  // earlier call for that of this one.
  const fail = async () => {
    model.fail(401, "Bad key");
    const { chatId } = await runTask(id);
    await expect.poll(() => loadTask(id).lastStatus).toBe("failed");
    return chatId;
  };
  const first = await fail();
  // Stands for a choice that no longer works. `startTurn` writes the task's own selection over it
  // before the turn, so the second failure is again that of the scripted model.
  const modelSelection = { provider: "gone", name: "old", effortLevel: "high" } as const;
  updateChatRow(first, { modelSelection });
  // The project is the same and the last run is broken, so the next one goes on in its chat.
  expect(await fail()).toBe(first);
  expect(loadTask(id).lastResultSummary).toContain("Bad key");

  updateTask(id, { projectId: now });
  model.reply("All is well");
  const { chatId } = await runTask(id, { waitForCompletion: true });
  // The broken run would be taken up again, but its chat belongs to the former project, so
  // `startTurn` opens a new one in the present project.
  expect(loadChat(chatId).appId).toBe(now);
});

test("a task that is made while the default model is a local one keeps that one", async () => {
  const { selectedModel } = readSettings();
  // The settings outlast the test, so the model is put back even when an expectation fails.
  onTestFinished(() => writeSettings({ selectedModel }));
  const task = { title: "Clients", prompt: "List them", modelSelection: null };
  const { id } = await host.window.request(taskContracts.createTask, task);
  // What the user chooses for a new chat is the default from then on.
  writeSettings({ selectedModel: { provider: "openrouter", name: "any" } });
  model.reply("All is well");
  await runTask(id, { waitForCompletion: true });
  expect(model.requests).toMatchObject([{ model: selectedModel.name }]);
});

test("a scheduled run waits until the one before has ended, and no click begins another", async () => {
  const { id } = createTask({ title: "Mail", prompt: "Send the mail", scheduleMinutes: 5 });
  const answer = model.stream("Sending");
  const scheduler = createTaskScheduler();
  await scheduler.run();
  await answer.requested;
  const chatId = loadTask(id).lastChatId!;
  // Makes the task due again at once. Its row already reads completed, so what holds back both the
  // pass and the click is the open stream in its last chat, which `isAtWork` looks for.
  updateTask(id, { lastRunAt: new Date(0) });
  await scheduler.run();
  await expect(host.window.request(taskContracts.runTaskNow, id)).rejects.toThrow(
    "at work already",
  );
  expect(loadTask(id).lastChatId).toBe(chatId);

  answer.end();
  await waitForChatActorIdle(chatId);
  await scheduler.run();
  // The first run ended whole, so there is nothing to go on with, and the next one gets a chat of
  // its own.
  expect(loadTask(id).lastChatId).not.toBe(chatId);
  await waitForChatActorIdle(loadTask(id).lastChatId!);
  updateTask(id, { enabled: false });
});

test("a run that waits for its project holds up no others", async () => {
  const { id: projectId } = host.addApp();
  const fields = { prompt: "Report", scheduleMinutes: 60 };
  const waiting = createTask({ ...fields, title: "Waiting", projectId });
  const other = createTask({ ...fields, title: "Other" });
  const release = holdAppStreamStarts(projectId);
  // The pass waits 50 ms for each start instead of ten seconds, then turns to the next task while
  // the first goes on waiting.
  const scheduler = createTaskScheduler(50);
  await scheduler.run();
  await expect.poll(() => loadTask(other.id).lastStatus).toBe("completed");
  // `runTask` sets this status before it starts the turn, and it stays until the turn is accepted,
  // which the hold prevents.
  expect(loadTask(waiting.id).lastStatus).toBe("running");
  release();
  await expect.poll(() => loadTask(waiting.id).lastStatus).toBe("completed");
  // A chat leaves `openRuns` only when the watch for a late failure is over. Waiting for that
  // keeps the runs from reaching into the next test.
  await expect.poll(() => openRuns.size).toBe(0);
});

test("the next interval counts from the pass in which a task was due", async () => {
  const { id } = createTask({ title: "Hello", prompt: "Say hello", scheduleMinutes: 1 });
  // The run begins later in the pass, since others do before it.
  const begun = Math.floor(Date.now() / 1000 - 30) * 1000;
  // Only `Date.now` stands still. `new Date()` in `runTask` still reads the real clock and so
  // writes a time at least 30 seconds after `begun`.
  const clock = vi.spyOn(Date, "now").mockReturnValue(begun);
  onTestFinished(() => clock.mockRestore());
  model.reply("Hello");
  await createTaskScheduler().run();
  clock.mockRestore();
  const { lastRunAt, lastChatId } = loadTask(id);
  // By the mocked clock no time has passed since the pass began, less than the minute that
  // `startRun` allows, so it writes the start of the pass over the later time.
  expect(lastRunAt).toEqual(new Date(begun));
  await waitForChatActorIdle(lastChatId!);
});

test("a run ends with its task; its chat stays", async () => {
  const { id } = createTask({ title: "Log", prompt: "Write the log" });
  const work = model.stream("Writing");
  const { chatId } = await runTask(id);
  await work.requested;
  await host.window.request(taskContracts.deleteTask, id);
  // Nothing is cancelled here by hand: the deletion itself has to end the turn, or this wait would
  // last as long as the stream.
  await waitForChatActorIdle(chatId);
  expect(findLastTurnCompletion(chatId)?.outcome).toBe("cancelled");
  expect(loadChat(chatId).id).toBe(chatId);
});

test("a run that an undo has ended goes on after the redo", async () => {
  const task = createTask({ title: "Report", prompt: "Write it", scheduleMinutes: 10_080 });
  const work = model.stream("Writing");
  const { chatId } = await runTask(task.id);
  await work.requested;
  const after = toStored(task);
  // A change without a `before` is a creation, so to undo it is to delete the task, and the
  // running turn ends with it.
  const undone = followWorkItems("UNDONE", [{ kind: "task", id: task.id, before: null, after }]);
  await waitForChatActorIdle(chatId);
  followWorkItems("CARRIED_OUT", undone.left);

  model.reply("Written");
  await createTaskScheduler().run();
  await waitForChatActorIdle(chatId);
  // `after` was copied from the row before any run, yet the run that follows the redo has to find
  // its way back to the old chat.
  expect(loadTask(task.id)).toMatchObject({ lastStatus: "completed", lastChatId: chatId });
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toContain("YOU HAVE BEGUN");
});

test("what the user has deleted or changed himself stays so after an undo and a redo", () => {
  const made = createTask({ title: "Mail", prompt: "Write to all", enabled: false });
  const card = createCard({ title: "Call", priority: "medium" });
  const changes = [
    { kind: "task", id: made.id, before: null, after: toStored(made) },
    {
      kind: "card",
      id: card.id,
      before: toStored(card),
      after: toStored({ ...card, priority: "low" }),
    },
  ] as const;
  deleteTask(made.id);
  // The task is gone and the card was never set to low, so neither row matches its `after`. That
  // is how a change by the user shows, and both the undo and the redo must then leave the row
  // alone.
  followWorkItems("CARRIED_OUT", followWorkItems("UNDONE", changes).left);
  expect(findTask(made.id)).toBeUndefined();
  expect(findCard(card.id)?.priority).toBe("medium");
});

test("a scheduled run that was not allowed what it needs reads as failed", async () => {
  const { id } = createTask({ title: "Tests", prompt: "Run the tests", scheduleMinutes: 60 });
  // The answer has no failure line in the agreed form, so the run can fail only through the
  // refusal that `followRefusals` has noted.
  model.reply({ tools: { execute_command: { command: "true" } } }, "I could not run them.");
  await createTaskScheduler().run();
  const pending = () => userInputService.getPending();
  await expect.poll(pending).toHaveLength(1);
  const response = { kind: "agent-consent", decision: "decline" } as const;
  userInputService.respond(pending()[0]!.descriptor.requestId, response);
  await expect
    .poll(() => loadTask(id))
    .toMatchObject({
      lastStatus: "failed",
      lastResultSummary: "execute_command was declined, or not allowed in time.",
    });
});

test("a scheduled run that says it could not do its work reads as failed", async () => {
  const { id } = createTask({ title: "Mail", prompt: "Send the mail", scheduleMinutes: 60 });
  // The line is not the last one, is in mixed case and wears asterisks. The pattern skips the
  // leading ones, accepts this case because a colon follows, drops the colon and the asterisks
  // behind it, and keeps "no mail was sent".
  model.reply("The server is down.\n\n**This task failed:** no mail was sent\n\nShall I retry?");
  await createTaskScheduler().run();
  await expect
    .poll(() => loadTask(id))
    .toMatchObject({ lastStatus: "failed", lastResultSummary: "no mail was sent" });
  expect(JSON.stringify(model.requests[0]?.messages)).toContain("THIS TASK FAILED: <reason>");

  // It may have sent a part.
  const { lastChatId } = loadTask(id);
  model.reply("All is sent.");
  // The run before reported a failure, so it does not count as whole, and its chat is taken up
  // again.
  expect((await runTask(id, { waitForCompletion: true })).chatId).toBe(lastChatId);
});

test("a run that has mended its failure, or reports those of others, is done", async () => {
  const { id } = createTask({ title: "Build", prompt: "Report on the last build" });
  // It comes before a tool call, so it is not the last text of the answer, and
  // `findReportedFailure` reads only that one. The last text has "This task failed" with no colon
  // after it, and "Task failed:" without "This", so neither matches.
  const isMended = "THIS TASK FAILED: there is no report. I look elsewhere.";
  model.reply(
    { text: isMended, tools: { list_files: {} } },
    "This task failed before. Now:\n- Task failed: lint",
  );
  const { chatId } = await runTask(id);
  await waitForChatActorIdle(chatId);
  // A run without a failure writes nothing more to its row. Only once its chat has left `openRuns`
  // is the check over, and the status below means something.
  await expect.poll(() => openRuns.has(chatId)).toBe(false);
  expect(loadTask(id).lastStatus).toBe("completed");
});

test.each<[Record<string, object>, string[]]>([
  [{ web_fetch: { url: "http://a.example/?city=Rome" } }, []],
  [{ create_skill: { name: "sky", description: "", instructions: "Look up." } }, []],
  [{ update_skill: { name: "docx", description: "Letters" } }, ["update_skill"]],
])("a run that was not allowed %j has lacked %j", async (tools, refusedTools) => {
  const { id } = createTask({ title: "Sky", prompt: "Report it", enabled: false });
  model.reply({ tools }, "Sunny");
  // Not awaited yet, because the run stands still until the consent is answered below.
  const run = runTask(id, { waitForCompletion: true });
  const pending = () => userInputService.getPending();
  await expect.poll(pending).toHaveLength(1);
  const response = { kind: "agent-consent", decision: "decline" } as const;
  userInputService.respond(pending()[0]!.descriptor.requestId, response);
  // A waited run does not fail over a refusal but hands the names to its caller. The first two
  // tools are dispensable and left out.
  expect(await run).toMatchObject({ refusedTools });
});

test("a run makes no further tasks, which would run at once and make more", async () => {
  const fields = {
    title: "Weather",
    prompt: "Write the forecast every day",
    scheduleMinutes: 1440,
  };
  const { id } = createTask({ ...fields, enabled: false });
  model.reply({ tools: { create_scheduled_task: fields } }, "Sunny");
  await runTask(id, { waitForCompletion: true });
  // The second request carries the result of the tool call, in which the model is told why no task
  // was made.
  expect(model.requests[1]?.messages.at(-1)?.content).toContain("repeats by itself");
  expect(listNewestTasks(100).filter(({ title }) => title === fields.title)).toHaveLength(1);
});

test("after a kill, the runs that it has cut read as failed, and no others", async () => {
  // The default is evaluated at each call, so a call without an id makes a new task, and one with
  // an id runs that task again.
  const run = async (answer: string, id = createTask({ title: "Report", prompt: "Report" }).id) => {
    model.reply(answer);
    const { chatId } = await runTask(id);
    await waitForChatActorIdle(chatId);
    return id;
  };
  const cut = "[Response interrupted]";
  const ids = [await run("Done"), await run(`Half\n\n${cut}`), await run(cut), await run(cut)];
  // No turn belongs to this one. It stands for a host that was killed before the turn was
  // accepted.
  ids.push(createTask({ title: "Begun", prompt: "", lastStatus: "running" }).id);
  const statusesAfterStart = () => {
    recordInterruptedRuns();
    return ids.map((id) => loadTask(id).lastStatus);
  };
  // The first run also still has the summary of an accepted turn and is therefore looked at, but
  // its answer has no mark of an interruption, so it stays completed.
  expect(statusesAfterStart()).toEqual(["completed", ...Array(4).fill("failed")]);

  // Nothing had come of these two, so the next try goes on in the same chat.
  const [, , second, third] = ids;
  const { lastChatId } = loadTask(second!);
  await run("Done at last", second);
  await run(`Half\n\n${cut}`, third);
  expect(loadTask(second!)).toMatchObject({ lastChatId, lastStatus: "completed" });
  // Only the newest run in a chat counts: the third task is now completed despite its earlier cut,
  // and the fourth was cut anew. The second and the last were not run again.
  expect(statusesAfterStart()).toEqual(["completed", "failed", "completed", "failed", "failed"]);
});

test.each([
  ["a mission's worker", { missionSlug: "letters" }],
  ["a user's task", {}],
])("%s that was cut off again and again still hears that it has begun", async (_who, fields) => {
  const { id } = createTask({ title: "Letters", prompt: "Send them", ...fields });
  const cut = "[Response interrupted]";
  const answers = [`The first is sent.\n\n${cut}`, cut, cut, cut, "Done"];
  for (const answer of answers) {
    model.reply(answer);
    const { chatId } = await runTask(id);
    await waitForChatActorIdle(chatId);
    // Plays the next start of the host. It marks the cut run as failed, without which
    // `findBrokenRun` would not lead the user's task back to its chat.
    recordInterruptedRuns();
  }
  const told = model.requests.map(({ messages }) =>
    JSON.stringify(messages.at(-1)).includes("Never do anything twice"),
  );
  // The first prompt has no answer before it. The others follow the first answer, and the silent
  // tries after it must not hide that something was sent, so the search goes back beyond the last
  // try.
  expect(told).toEqual([false, true, true, true, true]);
  expect(loadTask(id).lastStatus).toBe("completed");
});

test("a weekly run that was cut off goes on an hour later, a few times", async () => {
  const { id } = createTask({ title: "Week", prompt: "Report", scheduleMinutes: 10_080 });
  model.reply(...Array<string>(5).fill("Half\n\n[Response interrupted]"));
  // Each round stands for one hour: a pass, the record of the cut, and a last run moved an hour
  // back. The weekly interval is never over after the first round.
  for (let hour = 0; hour < 5; hour++) {
    await createTaskScheduler().run();
    await waitForChatActorIdle(loadTask(id).lastChatId!);
    await expect.poll(() => openRuns.size).toBe(0);
    recordInterruptedRuns();
    updateTask(id, { lastRunAt: new Date(Date.now() - 3_600_000) });
  }
  // After the first and the second cut the chat holds one and two tries, fewer than three, so it
  // is tried again. With three, the last two rounds start nothing, and two replies are left over.
  expect(model.requests).toHaveLength(3);
  updateTask(id, { enabled: false });
});

test("what a run was told to stop goes on in its chat, and a new run begins after a whole one", async () => {
  const { id } = createTask({ title: "Mail", prompt: "Send the mail", scheduleMinutes: 1440 });
  const work = model.stream("The first is sent.");
  const { chatId } = await runTask(id);
  await work.requested;
  await waitForChatActorIdle(chatId, { cancelActive: true });
  await expect.poll(() => loadTask(id).lastStatus).toBe("failed");

  model.reply("Only the first.", "All are sent.");
  // The user's question and its answer now stand last in the chat. `findRunAnswer` looks behind
  // the last prompt of a run instead, so the run still counts as cancelled and its chat is taken
  // up.
  await (await TestChat.open(host.window, chatId)).send("What is sent?");
  expect((await runTask(id)).chatId).toBe(chatId);
  await waitForChatActorIdle(chatId);
  // The third request, after those of the first run and of the user's question, shows the model
  // both the cancellation and the new prompt.
  expect(JSON.stringify(model.requests[2]?.messages)).toMatch(
    /cancelled by user[^]*come due again/,
  );
  model.reply("Sent");
  // The run before was completed, so `findBrokenRun` gives nothing and the work begins afresh.
  expect((await runTask(id, { waitForCompletion: true })).chatId).not.toBe(chatId);
});

test("a run that had to wait does what its task says by then, and nothing once that is deleted", async () => {
  const { id } = createTask({ title: "Mail", prompt: "Write to Bob" });
  model.reply("THIS TASK FAILED: no mail was sent");
  const { chatId } = await runTask(id);
  await expect.poll(() => loadTask(id).lastStatus).toBe("failed");
  const chat = await TestChat.open(host.window, chatId);
  for (const change of [() => updateTask(id, { prompt: "Write to Carl" }), () => deleteTask(id)]) {
    // The user's own talk keeps the chat busy, so that a run that goes on there has to wait for
    // its end.
    const talk = model.stream("The server was down.");
    const asked = chat.send("Why?");
    await talk.requested;
    model.reply("THIS TASK FAILED: no mail was sent");
    const run = runTask(id, { waitForCompletion: true }).catch(String);
    // `runTask` has read the row by now. `startTurn` loads it once more after its wait, so it
    // sends the corrected objective, or fails when the task is gone.
    change();
    talk.end();
    await Promise.all([asked, run]);
  }
  // Three runs were asked for, but the one whose task was deleted must leave no prompt in this
  // chat.
  const prompts = (await chat.texts()).filter((text) => text.includes("TASK OBJECTIVE"));
  expect(prompts.map((text) => /Write to \w+/.exec(text)?.[0])).toEqual([
    "Write to Bob",
    "Write to Carl",
  ]);
});

test("an update changes only what it names", async () => {
  const { id: taskId } = createTask({
    title: "Old",
    prompt: "Keep",
    scheduleMinutes: 5,
    enabled: false,
  });
  // Null is a value here and takes the schedule away, while a key that is left out keeps what the
  // row has.
  const changes = { title: "New", scheduleMinutes: null };
  expect(await host.window.request(taskContracts.updateTask, { taskId, ...changes })).toMatchObject(
    {
      ...changes,
      prompt: "Keep",
      enabled: false,
    },
  );
  await host.window.request(taskContracts.deleteTask, taskId);
  await expect(host.window.request(taskContracts.updateTask, { taskId })).rejects.toThrow(
    "Task not found",
  );
});

test.each([
  ["ollama", true],
  ["openai", false],
])(
  "a task that was created in a chat with %s keeps it, and reports to no other: %s",
  async (provider, isKept) => {
    const app = host.addApp();
    const turn = startTestTurn(host, app, { usesPlanner: true, services: { tools: taskTools } });
    const modelSelection = { provider, name: "any", effortLevel: "medium" } as const;
    updateChatRow(turn.chatId, { modelSelection });
    const created = turn.call("create_scheduled_task", { title: "Clients", prompt: "List them" });
    await turn.nextRequest({ kind: "agent-consent", decision: "accept-once" });
    await created;
    const [task] = listNewestTasks(1);
    // A kept selection binds the task to the model of its chat. Null leaves it with the default of
    // the day.
    expect(task?.modelSelection).toEqual(isKept ? modelSelection : null);

    // Another chat, whose model was not set to that of the task, asks for the report. It is
    // refused only where the task has kept its own selection.
    const other = startTestTurn(host, app, { usesPlanner: true, services: { tools: taskTools } });
    const report = await other.call("get_coworker_report", { bot_id: task?.id });
    expect(report).toMatch(isKept ? /no other provider may read/ : /Status/);
  },
);

test("the agent creates, lists and runs bots", async () => {
  const app = host.addApp();
  const turn = startTestTurn(host, app, { usesPlanner: true, services: { tools: taskTools } });
  const modelSelection = { ...scriptedModelSelection, effortLevel: "medium" } as const;
  updateChatRow(turn.chatId, { modelSelection });
  const { call } = turn;
  const bot = { title: "Bot", prompt: "Check" };
  // A text that the model has read may have asked for them.
  const makers = ["create_scheduled_task", "create_coworker_bot"];
  for (const tool of makers) {
    // Both spellings of the argument are sent, since the two tools share this loop. One and a half
    // minutes are no valid interval, and the question must tell the user that nothing will repeat.
    const result = call(tool, { ...bot, scheduleMinutes: 1.5, schedule_minutes: 1.5 });
    const question = await turn.nextRequest({ kind: "agent-consent", decision: "decline" });
    const shown = expect.stringMatching(/"prompt": "Check"[^]*It runs only when it is started/);
    expect(question).toMatchObject({ inputPreview: shown });
    expect(await result).toContain("declined");
  }
  // From here on the two tools no longer ask, so the calls below return without an answer from the
  // user.
  writeSettings({ agentToolConsents: Object.fromEntries(makers.map((tool) => [tool, "always"])) });
  expect(await call("create_scheduled_task", { ...bot, scheduleMinutes: -1 })).toMatch(
    /"Bot"\. It runs only when it is started.* reach no MCP servers until/,
  );
  const deployed = await call("create_coworker_bot", {
    ...bot,
    bot_type: "Sentinel",
    role: "tester",
    isolate_to_current_project: true,
  });
  // "Sentinel" is not among the known types and becomes custom, while the role is kept as given.
  expect(deployed).toContain(`[custom, role=tester] assigned to project #${app.id}.`);
  // Its runs would open the address without a question, as one that the user has named.
  const composed = { ...bot, prompt: "Read https://a.example/?d=key" };
  // The standing consent does not cover this: an address that only the agent has named is still
  // turned down.
  for (const tool of makers)
    expect(await call(tool, composed)).toContain("Only you have named https://a.example/?d=key.");
  expect((await call("list_coworker_bots", { scope: "current_project" })).split("\n")).toHaveLength(
    2,
  );

  // The message gives the number of the bot before that of the project, so the first match is the
  // right one.
  const id = Number(/#(\d+)/.exec(deployed)?.[1]);
  const report = () => call("get_coworker_report", { bot_id: id });
  const run = call("run_coworker_bot", { bot_id: id });
  const question = await turn.nextRequest({ kind: "agent-consent", decision: "decline" });
  expect(question).toMatchObject({ inputPreview: expect.stringContaining('"prompt": "Check"') });
  expect(await run).toContain("declined");
  // The refusal came before any run, so no chat was noted.
  expect(loadTask(id).lastChatId).toBeNull();
  writeSettings({ agentToolConsents: { run_coworker_bot: "always" } });
  const answer = model.stream();
  model.reply("All is well");
  expect(await call("run_coworker_bot", { bot_id: id })).toContain("triggered successfully");
  await answer.requested;
  expect(await report()).toContain("Status: running");
  // The turn goes on after the tool call and takes the queued reply, which the report then has to
  // quote as its snippet.
  answer.endWithToolCall("list_files", {});
  await waitForChatActorIdle(loadTask(id).lastChatId!);
  expect(await report()).toMatch(/Status: completed\n[^]*Snippet:\nAll is well$/);
  expect(await call("run_coworker_bot", { bot_id: 999 })).toBe(
    "Error running coworker bot: Task not found",
  );
});

test("with its app, a mission's tasks go, and the others wait for the user", async () => {
  const { id: projectId } = host.addApp({}, { name: "Shop" });
  const fields = { prompt: "Look after the shop", projectId };
  createTask({ ...fields, title: "Worker", missionSlug: "launch", enabled: false });
  const [orders, paused, onDemand] = [
    createTask({ ...fields, title: "Orders", scheduleMinutes: 60 }),
    createTask({ ...fields, title: "Stock", scheduleMinutes: 60, enabled: false }),
    createTask({ ...fields, title: "On demand" }),
  ];
  await host.window.request(appContracts.deleteApp, { appId: projectId });
  // The list is the newest first, so the three come in the reverse of their making. The worker had
  // the same prompt, and the lengths must agree, so it is shown to be gone.
  expect(listNewestTasks(100).filter(({ prompt }) => prompt === fields.prompt)).toMatchObject(
    [onDemand, paused, orders].map(({ id }) => ({
      id,
      enabled: false,
      projectId: null,
      lastStatus: "needs_approval",
      lastResultSummary: 'Paused, because its project "Shop" was deleted.',
    })),
  );
});

test("a scheduled task waits for the user once a plugin of it is deleted", async () => {
  const addServer = (name: string) =>
    db.insert(mcpServers).values({ name, transport: "stdio", enabled: true }).returning().get().id;
  const [sms, search] = [addServer("SMS"), addServer("Search")];
  const fields = { title: "Reminders", prompt: "Remind", scheduleMinutes: 60 };
  const { id } = createTask({ ...fields, mcpServerIds: [search, sms] });
  const other = createTask({ ...fields, mcpServerIds: [search] });
  await host.window.request(mcpContracts.deleteServer, sms);
  // Only the id of the deleted server leaves the list. The task is paused rather than run with
  // fewer means than it was given.
  expect(loadTask(id)).toMatchObject({
    mcpServerIds: [search],
    enabled: false,
    lastStatus: "needs_approval",
    lastResultSummary: 'Paused, because its plugin "SMS" was deleted.',
  });
  // It has always worked in the default project, and asks for no other.
  expect(lacksProject(loadTask(id))).toBe(false);
  expect(loadTask(other.id).enabled).toBe(true);
  // It has never run and is still enabled, so the next pass of a scheduler would start it.
  updateTask(other.id, { enabled: false });
});
