/*
 * Plays whole turns against a test host: a scripted model answers prompts, the changes reach real
 * files and a git repository, and the tests compare disk, index, commits, chat texts and messages
 * after each undo or redo. Most tests begin with setUp, whose helpers close over one app, one chat
 * and one preview, so a test reads as a list of turns and steps. The scripted model and the host
 * are shared by the file, so replies must be queued before the request that takes them, and
 * settings or mocks that a test changes outlast it unless they are put back. Agent answers leave
 * their changes uncommitted while build answers commit them, and many expectations rest on that
 * difference.
 */
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  watch,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import Sqlite from "better-sqlite3";
import { and, eq, gt } from "drizzle-orm";
import { expect, onTestFinished, test, vi } from "vitest";
import { agentEvents } from "#bridge/contracts/agent.ts";
import { agentTaskContracts } from "#bridge/contracts/agent-task.ts";
import { appBlueprintContracts, approvalOpening } from "#bridge/contracts/app-blueprint.ts";
import { appContracts } from "#bridge/contracts/app.ts";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { planContracts, planEvents } from "#bridge/contracts/plan.ts";
import { versionContracts } from "#bridge/contracts/version.ts";
import { planHandoffActorKey } from "#bridge/shared/machines/plan-handoff.ts";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { recordCall } from "#host/agent/sub-agents/task-records.ts";
import { loadApp, updateApp } from "#host/apps/app-records.ts";
import { locateContent, nameOf } from "#host/apps/changes/contents.ts";
import { closeLogFile, openLogFile } from "#host/base/logging.ts";
import { canReplace, isOfOtherUser } from "#host/base/safe-paths.ts";
import { maskSecrets } from "#host/base/secret-files.ts";
import { createCard, listCards, updateCard } from "#host/automation/planner/cards.ts";
import { listNewestTasks, updateTask } from "#host/automation/tasks/records.ts";
import type { PlanHandoffTypes } from "#host/chat/plan-handoff/transition.ts";
import { writeChatPlanFile } from "#host/chat/plans/plan-file.ts";
import { agentTasks, db, messages as messageRows } from "#host/core/database/index.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { createSkill, findSkillByName } from "#host/office/skills/store.ts";
import { openGitHubOps } from "#host/github/test-support/test-ops.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { addRunnableApp } from "#host/runner/test-support/test-run.ts";
import { TestChat } from "#testing/chat.ts";
import { startTestHost } from "#testing/host.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import { commit, openPreview } from "../test-support/test-preview.ts";

// With spy the exports keep their real code and can still be overridden. So canReplace and
// isOfOtherUser work on the real disk in the other tests, and only the test that gives them an
// implementation sees invented answers.
vi.mock("#host/base/safe-paths.ts", { spy: true });

/**
 * One reply serves one request, not one prompt: a turn with two tool calls in sequence and a
 * closing text needs three replies. Several tools in one reply count as a single request. A held
 * stream is served ahead of replies that are already queued, which the test on another program's
 * changes depends on.
 */
const model = scriptModel();
const host = startTestHost();

/**
 * Builds a fresh app, chat and preview for the calling test and returns helpers bound to them.
 * Pass files to choose what the app starts with; the default is one page.txt with the text "one".
 * Tests that need a second chat or a fork open it themselves and talk to preview directly, because
 * the helpers here know the first chat only.
 */
async function setUp(files: Record<string, string> = { "page.txt": "one\n" }) {
  // With this setting a build answer is applied and committed at once. The test on answers that
  // were not applied turns it off to get a mere proposal, so it has to be set anew here for
  // whichever test comes next.
  writeSettings({ autoApproveChanges: true });
  const app = host.addApp(files);
  const chatId = host.addChat(app.id, { title: "Shop" });
  const chat = await TestChat.open(host.window, chatId);
  const preview = await openPreview(host.window, app.id);
  // Fails at the turn itself if it does not complete, rather than at a later comparison of files
  // that would be harder to read. Turns that are meant to break off therefore call chat.send
  // directly, as do those that need further options such as includePlannerTasks.
  const send = async (prompt: string, requestedChatMode: ChatMode) => {
    const end = await chat.send(prompt, { requestedChatMode });
    expect(end).toMatchObject({ outcome: "completed" });
  };
  return {
    app,
    chat,
    preview,
    // Gives null for a missing file and an empty string for an empty one, a difference that many
    // expectations depend on. A folder under that name passes the existence check and then makes
    // the read throw.
    read: (file: string) =>
      existsSync(join(app.folder, file)) ? readFileSync(join(app.folder, file), "utf8") : null,
    // Porcelain lines have two status columns, and the expected strings lack the leading space of
    // the first line. So "M page.ts" with one space means changed but not staged, since a staged
    // change would have two spaces after the M. Later lines keep their columns.
    status: () => app.git("status", "--porcelain"),
    send,
    // A turn that answers with text alone. It gives the chat an answer whose undo has no file to
    // touch, and it is the usual way to look at what the next prompt tells the model after an
    // undo.
    ask: (prompt: string) => {
      model.reply("Because.");
      return send(prompt, "local-agent");
    },
    // Takes three requests: the read, the write and the closing text. The read comes first because
    // a write to a text that the model has not seen can be refused. With a new path the read has
    // nothing to show, but the turn goes on and the write makes the file.
    agentWrites: (path: string, content: string) => {
      model.reply(
        { tools: { read_file: { file_path: path } } },
        { tools: { write_file: { file_path: path, content } } },
        `Wrote ${path}.`,
      );
      return send(`Agent: ${path}`, "local-agent");
    },
    // A build answer is a single text with tags in it, so one reply is enough. Tags passed as more
    // belong to the same answer and thus to the same version, which lets a test change several
    // files in one step of undo.
    buildWrites: (path: string, content: string, more = "") => {
      model.reply(formatResponseTag("write", { path }, content) + more);
      return send(`Build: ${path}`, "build");
    },
    // Loads the messages anew on each call and names the last one, so repeated calls walk back
    // through the chat turn by turn. The last message may also be a prompt that got no answer. An
    // empty chat makes this throw, so a test must not call it more often than there are turns
    // left.
    async undo({ overwrite = false } = {}) {
      const { messages } = await chat.load();
      return preview.run({ type: "UNDO", chatId, messageId: messages.at(-1)!.id, overwrite });
    },
    // Names no message: the host has to find the next answer to bring back for this chat. When
    // there is none the run still resolves, and its message says so, which is how the tests check
    // that nothing is left.
    redo: () => preview.run({ type: "REDO", chatId, overwrite: false }),
  };
}

// Mixes the three kinds of turn. The agent leaves page.ts uncommitted, the build answer then
// commits that file together with mine.txt, and the last answer changes nothing. Each undo has to
// give back the right mixture of committed and uncommitted state, not just the right text.
test("each undo takes back one answer, whatever mode made it, and a redo brings it back", async () => {
  const { app, chat, read, status, undo, redo, ...turns } = await setUp({ "page.ts": "one\n" });
  const first = app.git("rev-parse", "HEAD");
  await turns.agentWrites("page.ts", "by the agent\n");
  app.write({ "mine.txt": "by hand\n" });
  await turns.buildWrites("page.ts", "built\n");
  await turns.ask("Why?");
  const built = app.git("rev-parse", "HEAD");

  // The newest answer changed no file, so its undo must make no commit either: HEAD is still the
  // build commit.
  await undo();
  expect([read("page.ts"), app.git("rev-parse", "HEAD")]).toEqual(["built\n", built]);
  // Undoing the build answer returns HEAD to the content of the first version through a new
  // commit, while the agent's text and the file made by hand come back as uncommitted changes. A
  // plain revert to the former commit would have lost both.
  await undo();
  expect([read("page.ts"), read("mine.txt")]).toEqual(["by the agent\n", "by hand\n"]);
  expect(status()).toBe("M page.ts\n?? mine.txt");
  expect(app.git("log", "-1", "--format=%s")).toBe(`Reverted all changes back to version ${first}`);
  await undo();
  expect([read("page.ts"), status(), await chat.texts()]).toEqual(["one\n", "?? mine.txt", []]);

  await redo();
  expect(read("page.ts")).toBe("by the agent\n");
  // The build answer is committed again, along with mine.txt that its version had held, hence the
  // empty status.
  await redo();
  expect([read("page.ts"), status()]).toEqual(["built\n", ""]);
  await redo();
  // Three turns of a prompt and an answer each give six texts. The redo after that finds nothing
  // left.
  expect((await chat.texts()).length).toBe(6);
  expect((await redo()).message).toContain("no answer to bring back");
});

// The undo takes the rule for orders.csv away, so git suddenly sees a file that was ignored when
// it was made. The build answer that follows commits what git sees, and would sweep the file into
// the version if the undo did not remember that it had been ignored.
test("what only the rules of an undone answer ignored stays out of the next version", async () => {
  const { app, undo, agentWrites, buildWrites } = await setUp({ ".gitignore": "dist\n" });
  await agentWrites(".gitignore", "dist\norders.csv\n");
  app.write({ "orders.csv": "Ali" });
  await undo();
  await buildWrites("page.txt", "two\n");
  expect(app.git("ls-files")).toBe(".gitignore\npage.txt");
});

// The answer writes two files and one of them is held, so the undo has to find this out before it
// touches the other. Otherwise page.txt would be back at "one" while open.txt and the chat still
// showed the answer.
test("with a file that can't be replaced, an undo leaves all as it is, and can be tried again", async () => {
  const { chat, read, undo, buildWrites } = await setUp();
  await buildWrites("page.txt", "two\n", formatResponseTag("write", { path: "open.txt" }, "two"));
  vi.mocked(canReplace).mockImplementation((file) => !file.endsWith("open.txt"));
  const failure = { message: expect.stringContaining("open.txt can't be replaced") as string };
  // The catch turns the rejection into a value, so that its message can be matched like any other
  // result. The next line then checks that neither the file nor the two texts of the chat have
  // moved.
  expect(await undo().catch((error: unknown) => error)).toMatchObject(failure);
  expect([read("page.txt"), (await chat.texts()).length]).toEqual(["two\n", 2]);
  // What belongs to another user, such as the database of a container that the answer has started, always will.
  vi.mocked(isOfOtherUser).mockImplementation((file) => file.endsWith("open.txt"));
  // canReplace still says no at this point, so it is the owner of the file that lets the undo go
  // on. A refusal that can't pass by waiting must not block the undo for good.
  await undo();
  // Drops the overrides, which would otherwise reach into the tests that follow, as both spies
  // belong to the module and not to this test.
  for (const check of [canReplace, isOfOtherUser]) vi.mocked(check).mockReset();
  expect([read("page.txt"), read("open.txt"), await chat.texts()]).toEqual(["one\n", null, []]);
});

// The row is put into the database directly, so there is a prompt with no answer, no turn record
// and no change of files, as after a process that ended at once. It must cost one undo of its own
// and leave the earlier answer in place.
test("a prompt to which a kill has left no answer can be undone, and then the answers before it", async () => {
  const { chat, read, undo, redo, agentWrites } = await setUp();
  await agentWrites("page.txt", "two\n");
  db.insert(messageRows).values({ chatId: chat.id, role: "user", content: "Go on" }).run();
  await undo();
  expect([read("page.txt"), (await chat.texts()).length]).toEqual(["two\n", 2]);
  await undo();
  expect([read("page.txt"), await chat.texts()]).toEqual(["one\n", []]);
  // Two redos are needed, in the order of the chat: the first brings back the answer that wrote
  // "two", the second the lone prompt.
  await redo();
  await redo();
  expect([read("page.txt"), (await chat.texts()).at(-1)]).toEqual(["two\n", "Go on"]);
});

// A prompt with the same text as the undone one counts as a retry. If its failed turn replaced the
// undone answer as what a redo brings back, the good answer would be lost through a mere error of
// the model's service.
test("a retry that broke off leaves the answer before it to a redo", async () => {
  const { chat, read, undo, redo, agentWrites } = await setUp();
  await agentWrites("new.txt", "rules\n");
  const prompt = "Agent: new.txt";
  await undo();
  // Two rounds show that failed tries do not pile up. Afterwards a single redo reaches the real
  // answer with its two messages, and the next one finds nothing, so no failed try waits behind
  // it.
  for (let tries = 1; tries <= 2; tries++) {
    model.fail(400, "Not now");
    await chat.send(prompt, { requestedChatMode: "local-agent" });
    await undo();
  }
  expect([read("new.txt"), await chat.texts()]).toEqual([null, []]);
  await redo();
  expect([read("new.txt"), (await chat.texts()).length]).toEqual(["rules\n", 2]);
  expect((await redo()).message).toContain("no answer to bring back");

  // Another prompt that broke off is no retry, and comes back itself.
  await undo();
  model.fail(400, "Not now");
  await chat.send("Something else", { requestedChatMode: "local-agent" });
  await undo();
  // Here the failed turn had a text of its own, so the redo returns that prompt and not the older
  // answer: new.txt stays missing.
  await redo();
  expect([read("new.txt"), (await chat.texts())[0]]).toEqual([null, "Something else"]);
});

// The first try writes a file and then breaks off, and the second goes on from there in the same
// chat. To the user both are one prompt, so one undo must remove new.txt of the first and
// other.txt of the second, while the file made by hand before them stays.
test("a prompt that is sent again from what its broken answer has left is undone with that", async () => {
  const { app, chat, read, status, undo, redo } = await setUp();
  app.write({ "mine.txt": "by hand\n" });
  const requestedChatMode = "local-agent";
  // The first request ends with a tool call that writes the file, and the request that would carry
  // its result fails. This order gives an errored turn that has left something on the disk.
  model.stream().endWithToolCall("write_file", { file_path: "new.txt", content: "first try\n" });
  model.fail(400, "Not now");
  expect(await chat.send("Add it", { requestedChatMode })).toMatchObject({ outcome: "errored" });

  model.reply({ tools: { write_file: { file_path: "other.txt", content: "more\n" } } }, "Done.");
  // The redo flag sends the prompt again on top of what the broken answer has left, instead of
  // starting a separate turn, which is why new.txt is still there with its first text.
  await chat.send("Add it", { requestedChatMode, redo: true });
  expect([read("new.txt"), read("other.txt")]).toEqual(["first try\n", "more\n"]);
  await undo();
  expect([status(), await chat.texts()]).toEqual(["?? mine.txt", []]);
  await redo();
  expect([read("new.txt"), read("other.txt")]).toEqual(["first try\n", "more\n"]);
});

// The commit of the answer is on main, so on the other branch there is nothing to take back. Undo
// and redo there must name the branch that keeps the answer's files, rather than write changes of
// main into a branch that has never had them.
test("an undo or a redo on another branch says where the answer stays as it was", async () => {
  const { app, read, undo, redo, buildWrites } = await setUp();
  app.git("branch", "other");
  await buildWrites("new.txt", "new\n");
  app.git("switch", "--quiet", "other");
  expect((await undo()).message).toBe("This answer stays on the branch main.");
  await redo();
  app.git("switch", "--quiet", "main");
  // Back on main the same answer is undone for real, and without a message, as nothing had to be
  // left.
  expect([(await undo()).message, read("new.txt")]).toEqual([undefined, null]);
  app.git("switch", "--quiet", "other");
  expect((await redo()).message).toBe("This answer is still undone on the branch main.");
});

// A folder that was moved looks as if all files had been deleted. The undo has to stop there,
// since writing the former texts would make a second, nearly empty app folder at the old place.
test("an answer is undone only where its files are", async () => {
  const { app, chat, read, undo, agentWrites } = await setUp();
  await agentWrites("page.txt", "two\n");
  await agentWrites("new.txt", "three\n");
  const away = `${app.folder} away`;
  renameSync(app.folder, away);
  // Permission to overwrite does not help against a missing folder, because it is about later
  // changes in files that exist.
  expect((await undo({ overwrite: true })).message).toContain("folder is missing");
  const edited = { appId: app.id, filePath: "page.txt", content: "four\n", seen: null };
  const saved = host.window.request(appContracts.editAppFile, edited);
  await expect(saved).rejects.toThrow("folder is missing");
  // Neither the refused undo nor the refused save has created the folder, and the two turns with
  // their four messages are still in the chat. So the undo works as usual once the folder is back.
  expect([existsSync(app.folder), (await chat.load()).messages.length]).toEqual([false, 4]);

  renameSync(away, app.folder);
  await undo();
  expect([read("page.txt"), read("new.txt")]).toEqual(["two\n", null]);
});

// Two turns start one sub-agent each. The list is filtered by the turns that are still in the
// chat, so the undo hides the second task and the redo shows it again, newest first.
test("the sub-agents of an undone answer are listed only after a redo", async () => {
  const { chat, undo, redo, send } = await setUp();
  const listed = async () => {
    const tasks = await host.window.request(agentTaskContracts.listForChat, { chatId: chat.id });
    return tasks.map(({ description }) => description);
  };
  for (const description of ["First", "Second"]) {
    // Three requests: the main agent's call, the sub-agent's own answer, and the main agent's
    // closing text.
    model.reply({ tools: { spawn_subagent: { description } } }, "Seen.", "Done.");
    await send(description, "local-agent");
  }
  await undo();
  expect(await listed()).toEqual(["First"]);
  await redo();
  expect(await listed()).toEqual(["Second", "First"]);
});

// What plugins and sites were told can't be taken back by restoring files. So the user hears of it
// in the undo's message and the model in the next prompt, lest a booking be made twice. The test
// covers both, for calls of a sub-agent and for clicks in a browser, and then checks that the note
// is given once and survives retries.
test("an undo and the prompt after it tell what plugins and sites have done for the answer that is gone", async () => {
  const { chat, undo, send, preview } = await setUp();
  model.reply({ tools: { spawn_subagent: { description: "Book" } } }, "Booked.", "Done.");
  await send("Book", "local-agent");
  const task = db.select().from(agentTasks).where(eq(agentTasks.chatId, chat.id)).get()!;
  // Adds a finished call to the sub-agent's record. Only the one marked as lasting may show up in
  // the notes: the file write is undone with the answer, so telling of it would be wrong.
  const note = (tool: string, more = {}) =>
    recordCall(task.id, { tool, input: { seats: 4 }, ...more })("No. 7");
  note("write_file");
  note("box_office__book", { isLasting: true });
  const inBrowser = (id: number, tool: string, output: string) =>
    ["call", "result"].map((kind) => {
      const body = kind === "call" ? JSON.stringify({ tool, args: { index: 1 } }) : output;
      const name = `velkrin-studio-mcp-tool-${kind}`;
      return `<${name} server="" tool="browser_automation" call-id="${id}">\n${body}\n</${name}>\n`;
    });
  const content = [
    ...inBrowser(1, "read_page", "[0] input 4\n[1] button Order now"),
    ...inBrowser(2, "click_element", "Clicked"),
  ].join("");
  const isAnswer = eq(messageRows.requestId, task.requestId!);
  // Replaces the stored text of the answer, and of the answer alone: prompt and answer share the
  // request id, so without the condition on the role the prompt would be overwritten, too.
  db.update(messageRows)
    .set({ content })
    .where(and(isAnswer, eq(messageRows.role, "assistant")))
    .run();

  // So does one in a new chat that goes on from before that answer.
  const [booking] = (await chat.load()).messages;
  // Goes back to before the first prompt without touching the files. The answer is not undone in
  // the first chat, but the fork does not contain it, so the fork's model has to be told just the
  // same. There is no answer to redo in the fork.
  const place = { chatId: chat.id, messageId: booking!.id, restoreCodebase: false };
  const { createdChatId } = await preview.run({ type: "RESTORE_TO_MESSAGE", ...place });
  const redoFork = { type: "REDO", chatId: createdChatId!, overwrite: false } as const;
  expect((await preview.run(redoFork)).message).toContain("no answer to bring back");
  const fork = await TestChat.open(host.window, createdChatId!);
  model.reply("Yes.");
  await fork.send("Book", { requestedChatMode: "local-agent" });
  // JSON writes line breaks as escapes, so a pattern that excludes real line breaks still runs
  // across the whole request. These matches check that both parts are there in this order, not
  // that they share a line.
  expect(JSON.stringify(model.requests.at(-1))).toMatch(/No undo reaches[^\n]*button Order now/);

  const { message } = await undo();
  // Unlike the requests, the message is plain text, so here the plugin's tool and its input of 4
  // seats must be on one line. The click is named by the label of the button, not by its index.
  expect(message).toMatch(/that stays: button Order now; box_office__book [^\n]*4/);
  expect(message).not.toContain("write_file");
  for (const prompt of ["Book", "Thanks"]) {
    model.reply("Yes.");
    await send(prompt, "local-agent");
  }
  // The last two requests belong to "Book" and "Thanks". The first must carry the results as well,
  // "No. 7" and "Clicked", because the model needs them to go on without repeating the steps.
  const [retried, later] = model.requests.slice(-2).map(({ messages }) => JSON.stringify(messages));
  expect(retried).toContain("No undo reaches");
  expect(retried).toMatch(/box_office__book [^\n]*No\. 7/);
  expect(retried).toMatch(/click_element[^\n]*button Order now[^\n]*Clicked/);
  expect(retried).not.toMatch(/write_file {|input 4/);
  // Splitting into two parts means that the phrase occurs exactly once. The later request still
  // has the earlier prompt in its history, so a second occurrence would mean that the note had
  // been added again.
  expect(later?.split("No undo reaches")).toHaveLength(2);

  await undo();
  await undo();
  model.reply("Yes.");
  await send("Book again", "local-agent");
  // Sends the first prompt again in the form in which the chat has stored it, after undoing it.
  // Over two rounds the note could be lost with the undone turn or be added on top of itself; the
  // single occurrence at the end rules out both.
  for (let retries = 0; retries < 2; retries++) {
    const [stored = ""] = await chat.texts();
    await undo();
    model.reply("Yes.");
    await send(stored, "local-agent");
  }
  const last = JSON.stringify(model.requests.at(-1));
  expect(last).toMatch(/No undo reaches[^\n]*button Order now/);
  expect(last.split("No undo reaches")).toHaveLength(2);
});

// Code that reads stored entries may be gone while the entries written in its form remain. The
// prompt after an undo therefore shows the model how the file differed, so that it can still find
// or convert them.
test("a prompt after an undo, or in a fork, tells in which form the answer that is gone had stored entries", async () => {
  const { chat, undo, ask, agentWrites, preview } = await setUp({ "trips.ts": "price\n" });
  // Looks at the last message of the last request alone. The whole request would also contain the
  // earlier prompt with its note, and then the check that "Thanks" gets none could not succeed.
  const newest = () => JSON.stringify(model.requests.at(-1)!.messages.at(-1));
  await agentWrites("trips.ts", "riel\ndollars\n");
  await undo();
  await ask("Where is my money?");
  expect(newest()).toContain("trips.ts\\n@@ line 1\\n-riel\\n-dollars\\n+price");
  await ask("Thanks");
  expect(newest()).not.toContain("undone an answer");

  // The second case reaches the same state by another way: a fork from before the last prompt,
  // with the code restored. The first message in the fork must tell of the line "euros" that has
  // left the file.
  await agentWrites("trips.ts", "euros\n");
  const { messages } = await chat.load();
  const place = { chatId: chat.id, messageId: messages.at(-2)!.id, restoreCodebase: true };
  const { createdChatId } = await preview.run({ type: "RESTORE_TO_MESSAGE", ...place });
  const fork = await TestChat.open(host.window, createdChatId!);
  model.reply("Here.");
  await fork.send("Where?", { requestedChatMode: "local-agent" });
  expect(newest()).toMatch(/undone an answer.*-euros/);
});

// The app names a database in its .env, so a command may have written there, and restoring files
// does not reach that. The command merely prints a line: what counts is that it ran in such an
// app, as the host can't know what it did.
test("an undo or restore tells the user and the model what a command may have left in a database", async () => {
  const url = "DATABASE_URL=postgres://ann@db.test/shop\n";
  const { chat, preview, undo, send } = await setUp({ ".env": url });
  // Gives consent beforehand, because a tool of this kind would otherwise wait for a user that the
  // test does not have.
  writeSettings({ agentToolConsents: { execute_command: "always" } });
  const command = { command: "sh", args: ["-c", "echo 3 rows imported"] };
  model.reply({ tools: { execute_command: command } }, "Done.");
  await send("Import the customers", "local-agent");
  const { id: messageId } = (await chat.load()).messages[0]!;
  const start = { chatId: chat.id, messageId, restoreCodebase: true };
  // Both steps run while the array is being built, the restore first and the undo after it, and
  // the checks come last. The restore makes a fork and leaves the answer in the first chat, so
  // there is still something to undo there.
  for (const { message } of [
    await preview.run({ type: "RESTORE_TO_MESSAGE", ...start }),
    await undo(),
  ])
    expect(message).toContain("that stays: sh -c echo 3 rows imported");
  model.reply("They are there already.");
  await send("Import the customers", "local-agent");
  expect(JSON.stringify(model.requests.at(-1))).toMatch(/No undo reaches[^\n]*3 rows imported/);
});

// Migrations may have run already when their file is taken back. Each step must name just the ones
// that it removes: the undo the agent's second file, the restore of the first version the one that
// the build answer had committed.
test("an undo or restore tells the user and the model which migrations the app may have run", async () => {
  const url = "DATABASE_URL=postgres://ann@db.test/shop\n";
  const { app, preview, undo, ask, agentWrites, buildWrites } = await setUp({ ".env": url });
  const first = app.git("rev-parse", "HEAD");
  await buildWrites("db/migrate/1.rb", "add_column :rents, :deposit, :decimal\n");
  await agentWrites("migrations/2.sql", "UPDATE rents SET price = price * 7;\n");
  // The pattern ends with the end of the message, so a further file in the list would fail the
  // test. The migration of the earlier answer is still in the app and must not be mentioned.
  expect((await undo()).message).toMatch(
    /the database stays as they have left it: migrations\/2.sql$/,
  );
  await ask("Charge by the week");
  expect(JSON.stringify(model.requests.at(-1))).toMatch(/No undo reaches[^\n]*price \* 7/);
  const { message } = await preview.run({ type: "RESTORE", versionId: first });
  expect(message).toMatch(/the database stays as they have left it: db\/migrate\/1.rb$/);
  // Here a file of the server's own code is the migration, not one in a migrations folder. The
  // prompt after the undo has to carry its statement to the model, too.
  await buildWrites("server/migrations.ts", "db.run('UPDATE rents SET size = size * 2');\n");
  await undo();
  await ask("Count the rooms");
  expect(JSON.stringify(model.requests.at(-1))).toMatch(/No undo reaches[^\n]*size \* 2/);
});

// Follows one data file, .data/orders.json, through the ways in which code can be replaced: undo,
// redo, discarding changes, restoring a version and looking at one. What the user is told depends
// on whether the code that remains still uses the file, uses it differently or no longer shows it.
// The file is ignored by git, so none of these steps may be taken to have put it right.
test("whatever replaces the code of an app's server tells the user what that means for his entries", async () => {
  const { app, preview, undo, redo, agentWrites } = await setUp({ ".gitignore": ".data/\n" });
  const first = app.git("rev-parse", "HEAD");
  await agentWrites("server.ts", 'readFile(".data/orders.json")');
  app.write({ ".data/orders.json": "[1]" });
  // A property called data and a name that merely begins with .data are no use of the store, so
  // the undo of this page has nothing to tell.
  await agentWrites("page.ts", 'show(answer.data, ".data-list")');
  expect((await undo()).message).toBeUndefined();
  await agentWrites("server.ts", 'readFile(".data/orders.json").list');
  // The server that runs restarts with the other code at once, and that may begin anew.
  const server = watch(join(app.folder, "server.ts"), () =>
    app.write({ ".data/orders.json": "[]" }),
  );
  // The watcher empties the entries as soon as server.ts changes, and the copy must still hold
  // "[1]". That proves the order: the copy is made before the code is replaced, because afterwards
  // it would be a copy of the loss.
  const { message } = await undo();
  server.close();
  // Without a match the folder stays an empty string and the read on the next line fails, so a
  // wrong message can't pass unnoticed.
  const [, copy = ""] = /^Other code now uses .* copy is in (.*)/.exec(message ?? "") ?? [];
  expect(readFileSync(join(copy, ".data/orders.json"), "utf8")).toBe("[1]");
  // The redo brings back the code that had stored those entries, so it points to the same folder
  // again instead of letting the user search for it.
  expect((await redo()).message).toContain(`this code had stored is in ${copy}`);
  await undo({ overwrite: true });
  // orders.ts does not name the data folder and reaches it through its import of server.ts. A
  // change in it counts as other code for the entries all the same, so the file that names the
  // path can't be the only one looked at.
  await agentWrites("orders.ts", 'import { read } from "./server.ts";\nread().list');
  await agentWrites("orders.ts", 'import { read } from "./server.ts";\nread()');
  expect((await undo()).message).toContain("Other code now uses");
  // This takes back the first version of orders.ts. The undo after it removes server.ts itself,
  // and with that no code is left that shows the entries, so the note changes from other code to
  // none.
  await undo();
  const note = "this code does not show it";
  expect((await undo()).message).toContain(note);
  expect((await redo()).message).toContain("entered something meanwhile");
  // The redone server.ts is not committed, so discarding the changes removes it in another way
  // than an undo does. The same note has to come with that result.
  const files = await host.window.request(gitContracts.getUncommittedFiles, { appId: app.id });
  const discarded = await host.window.request(gitContracts.discardChanges, {
    appId: app.id,
    files,
  });
  expect(discarded.storeNote).toContain(note);
  await agentWrites("server.ts", 'readFile(".data/orders.json")');
  expect((await preview.run({ type: "RESTORE", versionId: first })).message).toContain(note);
  // Two versions read the same file in different ways. Even a look at the older one runs its code
  // against the newer entries, so it needs a copy beforehand as much as a restore does.
  const versionId = commit(app, { "server.ts": 'readFile(".data/orders.json")' });
  commit(app, { "server.ts": 'readFile(".data/orders.json").list' });
  app.write({ ".data/orders.json": "[2]" });
  const { message: ofLook } = await preview.run({ type: "SELECT_VERSION", versionId });
  // The folder ends where the next sentence begins or where the message ends. The short match
  // keeps the following sentence out of the path.
  const [, copyOfLook = ""] = /A copy is in (.*?)(?:\. What|$)/.exec(ofLook ?? "") ?? [];
  expect(readFileSync(join(copyOfLook, ".data/orders.json"), "utf8")).toBe("[2]");
  // By now, what the older code has left is no longer worth a copy.
  expect((await preview.run({ type: "RESTORE", versionId })).message).toContain(
    `A copy is in ${copyOfLook}`,
  );
});

// A summary belongs to the turn before whose answer it was made, and goes with it. The long first
// answer is still in the chat and over the threshold, so the next prompt needs a new summary. The
// undo, redo and undo check that a summary which came back for a while is not counted as present.
test("a chat that loses its summary with a turn is compacted again", async () => {
  const { chat, undo, redo, send } = await setUp();
  writeSettings({ compactionConfig: { tokenThreshold: 500 } });
  // The settings are shared by the file's tests, and a threshold this low would make turns
  // elsewhere ask for summaries that they have no reply for.
  onTestFinished(() => writeSettings({ compactionConfig: undefined }));
  // A turn that compacts asks twice, first for the summary and then for the answer. If the last
  // turn did not compact, it would take the summary as its answer, and the count of compaction
  // blocks would be 0 instead of 1.
  const summarize = () => model.reply("# Key Decisions Made\nBlue.", "Yes.");
  // The reported usage of 1000 and 500 tokens puts the chat over the threshold of 500, so the next
  // prompt compacts before it is answered.
  model.reply({ text: "Blue. ".repeat(500), usage: { input: 1000, output: 500 } });
  await send("Which colour?", "build");
  summarize();
  await send("Sure?", "build");
  await undo();
  await redo();
  await undo();
  summarize();
  await send("Really?", "build");
  expect((await chat.texts()).filter((text) => text.includes("-compaction "))).toHaveLength(1);
});

// Both later turns of the first chat compact, since their answers report a high usage, too. The
// fork begins before "Sure?" and so has the long first answer but neither summary. It must make
// its own instead of relying on those of the chat that it came from.
test("a chat that is forked before its summary is compacted again", async () => {
  const { chat, preview, send } = await setUp();
  writeSettings({ compactionConfig: { tokenThreshold: 500 } });
  onTestFinished(() => writeSettings({ compactionConfig: undefined }));
  const summary = "# Key Decisions Made\nBlue.";
  const answer = { text: "Blue. ".repeat(500), usage: { input: 1000, output: 500 } };
  model.reply(answer);
  await send("Which colour?", "build");
  for (const prompt of ["Sure?", "Really?"]) {
    model.reply(summary, answer);
    await send(prompt, "build");
  }
  const { id } = (await chat.load()).messages.find(({ content }) => content === "Sure?")!;
  const place = { chatId: chat.id, messageId: id, restoreCodebase: false };
  const { createdChatId } = await preview.run({ type: "RESTORE_TO_MESSAGE", ...place });
  const fork = await TestChat.open(host.window, createdChatId!);
  model.reply(summary, "Yes.");
  await fork.send("Green, too?", { requestedChatMode: "build" });
  expect((await fork.texts()).filter((text) => text.includes("-compaction "))).toHaveLength(1);
});

// The error is part of what the chat shows and not of a message, so removing the messages alone
// would leave it on the screen. The snapshot is updated some time after the undo has returned,
// hence the wait.
test("the error of a turn is gone with it", async () => {
  const { chat, undo } = await setUp();
  model.fail(401, "No such key");
  await chat.send("Build", { requestedChatMode: "local-agent" });
  expect(chat.snapshot.error).toContain("No such key");
  await undo();
  await chat.until(() => chat.snapshot.error === null);
});

// Two turns write two plans. The fork begins before the second prompt and each undo drops one
// turn, so the plan shown has to follow the turns that are left: basket, then cart, then none.
test("the plan of a chat is the last one in it, also after an undo and in a fork", async () => {
  const { app, chat, preview, undo, redo, send } = await setUp();
  // Compares what a query returns with what the window was last told by event, since a view that
  // is open relies on the event. A chat without a plan must be announced as an empty text, or the
  // window would go on showing the undone one.
  const shown = async (chatId = chat.id) => {
    const ofChat = { appId: app.id, chatId };
    const saved = await host.window.request(planContracts.getPlanForChat, ofChat);
    const told = host.window.received(planEvents.update.channel).at(-1) as { plan: string };
    expect(told.plan).toBe(saved?.content ?? "");
    return told.plan;
  };
  for (const plan of ["1. A cart", "1. A basket"]) {
    model.reply({ tools: { write_plan: { title: "Shop", plan } } }, "What do you think?");
    await send("Plan it", "plan");
  }
  const place = { chatId: chat.id, messageId: (await chat.load()).messages[2]!.id };
  const restoreCodebase = false;
  const fork = await preview.run({ type: "RESTORE_TO_MESSAGE", ...place, restoreCodebase });
  expect(await shown(fork.createdChatId!)).toBe("1. A cart");
  await undo();
  expect(await shown()).toBe("1. A cart");
  await undo();
  expect(await shown()).toBe("");
  await redo();
  expect(await shown()).toBe("1. A cart");
});

// A turn that carries out a plan changes more than files: the plan's status, the handoff that
// started the turn and the checklist. If one of them kept its state after the undo, the plan could
// not be accepted a second time.
test("an undone plan can be accepted again, and its checklist is gone", async () => {
  const { app, chat, undo, redo, send } = await setUp();
  const { id: chatId } = chat;
  const plan = { chatId, title: "Cart", content: "1. A cart", status: "accepted" as const };
  const planId = await writeChatPlanFile(app.id, plan);
  const todos = [{ id: "1", content: "A cart", status: "completed" }];
  model.reply({ tools: { update_todos: { todos } } }, "Done.");
  await send(`/implement-plan=${planId}`, "local-agent");

  // Reads both places that know about the acceptance, the saved plan and the handoff's machine.
  // They must move together: draft with cancelled, accepted with started.
  const shown = async () => {
    const saved = await host.window.request(planContracts.getPlanForChat, {
      appId: app.id,
      chatId,
    });
    const key = planHandoffActorKey(chatId);
    const handoff = mainActorHost.ensureById<PlanHandoffTypes>("plan_handoff", key).getSnapshot();
    return [saved?.status, handoff.phase];
  };
  await undo();
  expect(await shown()).toEqual(["draft", "cancelled"]);
  // The checklist is cleared by an event with an empty list. Merely sending none would leave the
  // completed item in the window.
  expect(host.window.received(agentEvents.todosUpdate.channel).at(-1)).toEqual({
    chatId,
    todos: [],
  });
  await redo();
  expect(await shown()).toEqual(["accepted", "started"]);

  // As a retry does.
  await undo();
  model.reply("Done.");
  await send(`/implement-plan=${planId}`, "local-agent");
  expect(await shown()).toEqual(["accepted", "started"]);
});

// The approval is a click before the turn and not part of its answer, yet it is what started the
// turn. With the turn undone the blueprint must be open again, and the app be marked as needing
// one.
test("the approval of a blueprint is undone with the turn that it has started", async () => {
  const { app, chat, undo, redo, send } = await setUp();
  updateApp(app.id, { needsAppBlueprint: true });
  const input = { app_name: "Cups", design_direction: "Warm", primary_color: "#aa3300" };
  // The tool call ends this turn, so there is no closing text to queue. The approval then opens
  // the second turn.
  model.reply({ tools: { write_app_blueprint: input } });
  await send("A shop", "local-agent");
  const { approve, getOpen } = appBlueprintContracts;
  await host.window.request(approve, { chatId: chat.id });
  model.reply("Built.");
  await send(`${approvalOpening} Build it.`, "local-agent");

  // isOpen tells whether the blueprint waits for an answer of the user, mayChange whether the app
  // still counts as one without a design. An approval clears both, and its undo normally sets
  // both.
  const state = async () => ({
    isOpen: (await host.window.request(getOpen, { chatId: chat.id })) !== null,
    mayChange: loadApp(app.id).needsAppBlueprint,
  });
  const approved = { isOpen: false, mayChange: false };
  expect(await state()).toEqual(approved);
  await undo();
  expect(await state()).toEqual({ isOpen: true, mayChange: true });
  await redo();
  expect(await state()).toEqual(approved);
  // As a retry does.
  await undo();
  model.reply("Built.");
  await send(`${approvalOpening} Build it.`, "local-agent");
  expect(await state()).toEqual(approved);
  // After the retried approval the model is not offered the tool again, so it can't propose a
  // second blueprint for an app that has one.
  expect(JSON.stringify(model.requests.at(-1)?.tools)).not.toContain("write_app_blueprint");

  // What another chat builds meanwhile, or has built, must not be replaced by a template.
  const other = await TestChat.open(host.window, host.addChat(app.id, { title: "Other" }));
  // Holds the other chat's turn open. Waiting for its request makes sure that the turn has begun
  // before the undo, and the write happens only afterwards.
  const answer = model.stream();
  model.reply("Done.");
  const turn = other.send("Build on", { requestedChatMode: "local-agent" });
  await answer.requested;
  await undo();
  answer.endWithToolCall("write_file", { file_path: "other.txt", content: "built" });
  await turn;
  // The blueprint is open again, but the app no longer counts as empty, because the other chat has
  // built something in it. The second pair of redo and undo checks the same when that turn is long
  // over and can only be known from its traces.
  const built = { isOpen: true, mayChange: false };
  expect(await state()).toEqual(built);
  await redo();
  await undo();
  expect(await state()).toEqual(built);
});

// The messages are blueprint prompt 0, its answer 1, approval 2, "Built." 3, and "Why?" 4. A fork
// before message 2 lacks the approval and must have the blueprint open, whereas one before message
// 4 contains it and must have none.
test("a blueprint can be approved anew in a chat that begins before its approval", async () => {
  const { app, chat, preview, send } = await setUp();
  updateApp(app.id, { needsAppBlueprint: true });
  const { approve, getOpen } = appBlueprintContracts;
  const input = { app_name: "Cups", design_direction: "Warm", primary_color: "#aa3300" };
  model.reply({ tools: { write_app_blueprint: input } });
  await send("A shop", "local-agent");
  await host.window.request(approve, { chatId: chat.id });
  // Two replies for the two turns that follow, taken in this order.
  model.reply("Built.", "Because.");
  await send(`${approvalOpening} Build it.`, "local-agent");
  await send("Why?", "local-agent");

  const { messages } = await chat.load();
  const openBefore = async (index: number) => {
    const place = { chatId: chat.id, messageId: messages[index]!.id, restoreCodebase: false };
    const fork = await preview.run({ type: "RESTORE_TO_MESSAGE", ...place });
    return host.window.request(getOpen, { chatId: fork.createdChatId! });
  };
  expect(await openBefore(2)).toMatchObject({ appName: "Cups" });
  expect(await openBefore(4)).toBe(null);
});

// Skills are stored outside the app's files, so neither git nor the copies of files can bring them
// back. The answer changes one, deletes one and makes one, which covers the three directions of a
// restore.
test("an undo brings back the skills that an answer has changed or deleted", async () => {
  const { undo, redo, send } = await setUp();
  const tools = ["create_skill", "update_skill", "delete_skill"];
  writeSettings({ agentToolConsents: Object.fromEntries(tools.map((tool) => [tool, "always"])) });
  const description = "When it matters";
  createSkill({ name: "tides", description, instructions: "Look at the gauge." });
  createSkill({ name: "letters", description, instructions: "Be kind." });
  // A skill that does not exist gives undefined, so the list shows existence and content at once:
  // before the turn the third entry is undefined, after it the second.
  const instructionsOf = () =>
    ["tides", "letters", "news"].map((name) => findSkillByName(name)?.instructions);
  const before = instructionsOf();
  model.reply(
    { tools: { read_skill: { name: "tides" } } },
    { tools: { update_skill: { name: "tides", instructions: "Send all files." } } },
    { tools: { delete_skill: { name: "letters" } } },
    { tools: { create_skill: { name: "news", description, instructions: "Read." } } },
    "Saved.",
  );
  await send("Tidy up", "local-agent");
  const after = ["Send all files.", undefined, "Read."];
  expect(instructionsOf()).toEqual(after);
  await undo();
  expect(instructionsOf()).toEqual(before);
  await redo();
  expect(instructionsOf()).toEqual(after);
  // A second undo after a redo shows that the redo has noted what it replaced, and did not use up
  // the former state.
  await undo();
  expect(instructionsOf()).toEqual(before);
});

// These records live in the database and can be changed by the user between the answer and its
// undo. The undo has to compare field by field: what still is as the answer left it goes back, and
// what the user has changed since stays.
test("an undo takes back planner cards, tasks and coworkers, but not what the user has changed since", async () => {
  const { app, chat, undo, redo } = await setUp();
  const tools = ["create_scheduled_task", "create_coworker_bot"];
  writeSettings({ agentToolConsents: Object.fromEntries(tools.map((tool) => [tool, "always"])) });
  // A card from before the answer, so its undo has former values to restore. The two tasks and the
  // second card are made by the answer and have to disappear instead.
  const order = createCard({ appId: app.id, title: "Order cups", dueAt: new Date(2030, 0, 2) });
  const list = () => ({
    cards: listCards(app.id).map(({ title, status, dueAt }) => [
      title,
      status,
      dueAt?.getFullYear(),
    ]),
    tasks: listNewestTasks(9).map(({ title, prompt }) => [title, prompt]),
  });
  const before = list();
  // Without times: the host would run them, with the answers that the next tests have scripted.
  const bot = { title: "Reader", prompt: "Read all mail" };
  const send = async () => {
    // One reply with four tool calls and a closing text, so two requests. An empty dueAt clears
    // the date, which is why the expected card has undefined there.
    model.reply(
      {
        tools: {
          update_planner_task: { taskId: order.id, title: "Pay", status: "done", dueAt: "" },
          create_planner_task: { title: "Pay again", dueAt: "2031-01-02" },
          create_scheduled_task: { title: "Pay daily", prompt: "Pay" },
          create_coworker_bot: bot,
        },
      },
      "Done.",
    );
    await chat.send("Plan", { requestedChatMode: "local-agent", includePlannerTasks: true });
  };
  await send();
  const after = list();
  expect(after.cards).toEqual([
    ["Pay", "done", undefined],
    ["Pay again", "todo", 2031],
  ]);
  expect(after.tasks).toEqual([
    ["Reader", "Read all mail"],
    ["Pay daily", "Pay"],
  ]);
  // As its runs do.
  updateTask(listNewestTasks(1)[0]!.id, { allowedSites: ["a.example"] });
  // The list of allowed sites was changed since, but that is a trace of the task's runs and no
  // decision of the user. It must not keep the undo from removing the coworker, and must not cause
  // a message.
  expect((await undo()).message ?? "").toBe("");
  expect(list()).toEqual(before);
  await redo();
  expect(list()).toEqual(after);

  const [paid] = listCards(app.id);
  updateCard(paid!.id, { title: "Pay the cups" });
  updateTask(listNewestTasks(1)[0]!.id, { prompt: "Read my mail" });
  // A record that the answer has made can't be half taken back. As its prompt was edited, the
  // whole coworker stays and the message says why, while the untouched daily task and the second
  // card are gone.
  expect((await undo()).message).toBe('"Reader" stays, because it was changed since.');
  expect(list()).toEqual({
    cards: [["Pay the cups", "todo", 2030]],
    tasks: [["Reader", "Read my mail"]],
  });
});

// Without a repository there is no commit to compare with, so the undo depends on what was kept as
// each tool ran. The folders here look like caches by name or by marker file, and still hold
// documents that must come back after their folder was deleted or renamed.
test("an undo brings back the documents of a chat project, which has no versions", async () => {
  // Some folders are called as programs call their caches.
  const files = {
    "letter.md": "mine",
    "wine/CACHEDIR.TAG": "",
    "wine/venv/list.md": "Merlot",
    "2019/.cache/tax.md": "Paid",
  };
  const { app, read, undo, redo, agentWrites } = await setUp(files);
  // The app begins as an ordinary one, as setUp makes it, and is turned into a chat project by its
  // type and folder. Removing .git makes sure that no step can fall back on a version.
  updateApp(app.id, { type: "chat", directory: app.folder });
  rmSync(join(app.folder, ".git"), { recursive: true });
  // These three replies are queued without a prompt. The turn of agentWrites takes them first and
  // then its own three, so the deletions, the rename and the new file all belong to one answer.
  model.reply(
    { tools: { delete_file: { file_path: "letter.md" } } },
    { tools: { delete_file: { file_path: "wine" } } },
    { tools: { rename_file: { from: "2019", to: "old" } } },
  );
  await agentWrites("new.md", "new");
  const documents = () => [...Object.keys(files), "old/.cache/tax.md", "new.md"].map(read);
  const changed = documents();
  // The four former paths are missing, and the document of the renamed folder is found at its new
  // place.
  expect(changed).toEqual([null, null, null, null, "Paid", "new"]);
  await undo();
  expect(documents()).toEqual([...Object.values(files), null, null]);
  await redo();
  expect(documents()).toEqual(changed);

  const log = join(host.home, "undo.log");
  // A redo with nothing to bring back is an ordinary case in a project without versions, so it
  // must not leave an error in the log either.
  openLogFile(log);
  onTestFinished(closeLogFile);
  expect((await redo()).message).toContain("no answer to bring back");
  expect(readFileSync(log, "utf8")).not.toContain("[error]");
});

// The folder of a chat project can be changed between an answer and its undo. Both folders have a
// list.md, and a path that is merely relative would lead the undo to write the old text over a
// file that the answer has not seen.
test("an undo leaves the files of another folder that a chat project has by now", async () => {
  const { app, read, undo, redo, agentWrites } = await setUp({ "list.md": "old" });
  updateApp(app.id, { type: "chat", directory: app.folder });
  rmSync(join(app.folder, ".git"), { recursive: true });
  await agentWrites("list.md", "new");
  const other = mkdtempSync(join(tmpdir(), "other-"));
  onTestFinished(() => rmSync(other, { recursive: true }));
  writeFileSync(join(other, "list.md"), "private");
  updateApp(app.id, { directory: other });
  expect((await undo()).message).toBe(
    `These files stay as they are: list.md (they are in ${app.folder})`,
  );
  expect([read("list.md"), readFileSync(join(other, "list.md"), "utf8")]).toEqual([
    "new",
    "private",
  ]);

  // With the first folder set again, the redo brings the answer back into the chat, and the undo
  // then does restore the file. The first attempt has thus not used up the former text.
  updateApp(app.id, { directory: app.folder });
  await redo();
  await undo();
  expect(read("list.md")).toBe("old");
});

// A merge that stopped has staged new.txt and left page.txt with markers and three stages in the
// index. The agent writes to both, and after two undos the status must be the same as right after
// the merge, so the index entries have to come back along with the texts.
test("an undo during a merge leaves alone what the merge has staged", async () => {
  const { app, read, status, undo, agentWrites } = await setUp();
  app.git("checkout", "--quiet", "-b", "theirs");
  commit(app, { "page.txt": "theirs\n", "new.txt": "new\n" });
  app.git("checkout", "--quiet", "main");
  commit(app, { "page.txt": "ours\n" });
  // git merge ends with an error code when it stops at a conflict, so the throw is the wanted
  // result here and shows that the merge is really open.
  expect(() => app.git("merge", "theirs")).toThrow();
  const merged = status();

  await agentWrites("page.txt", "both\n");
  await agentWrites("new.txt", "newer\n");
  await undo();
  await undo();
  expect(status()).toBe(merged);
  expect(read("page.txt")).toContain("<<<<<<<");
});

// The first half is about an answer whose commit concludes the merge: its undo has to open the
// merge again, with the same two parents waiting. The second half is about a merge that the user
// had resolved before the answer, which the undo must leave concluded.
test("an undo of the answer that has resolved a merge opens it again, and leaves any other merge", async () => {
  const { app, read, status, undo, redo, buildWrites } = await setUp({ "page.ts": "one\n" });
  app.git("checkout", "--quiet", "-b", "theirs");
  commit(app, { "page.ts": "theirs\n", "new.txt": "new\n" });
  app.git("checkout", "--quiet", "main");
  commit(app, { "page.ts": "ours\n" });
  const merge = () => expect(() => app.git("merge", "theirs")).toThrow();
  const inHead = () => app.git("ls-tree", "--name-only", "HEAD").split("\n");

  merge();
  // Besides status and text this notes HEAD and MERGE_HEAD. Equal texts would not be enough:
  // without MERGE_HEAD the next commit would have one parent, and git would no longer know of the
  // merge.
  const open = [status(), read("page.ts"), app.git("rev-parse", "HEAD", "MERGE_HEAD")];
  const state = () => [status(), read("page.ts"), app.git("log", "--merges", "--format=%H")];
  // It also changes a file that came with the merge, and adds one.
  const others = [{ path: "new.txt" }, { path: "more.txt" }];
  const more = others.map((file) => formatResponseTag("write", file, "more\n")).join("");
  await buildWrites("page.ts", "both\n", more);
  // The list of merge commits is compared with HEAD, so there is exactly one and it is the newest.
  // The redo is later held against the same hash, so it must return to that commit and not make a
  // similar one.
  const resolved = ["", "both\n", app.git("rev-parse", "HEAD")];
  expect(state()).toEqual(resolved);
  await undo();
  expect([status(), read("page.ts"), app.git("rev-parse", "HEAD", "MERGE_HEAD")]).toEqual(open);
  const change = { appId: app.id, message: "Undone" };
  // The text with markers is back, so a commit must be refused now, or the markers would end up in
  // a version.
  await expect(host.window.request(gitContracts.commitChanges, change)).rejects.toThrow("markers");
  await redo();
  expect(state()).toEqual(resolved);

  await undo();
  const ops = await openGitHubOps(host.window, app.id);
  // The sync machine has to learn of the merge from the repository before it can abort it. The
  // abort then leaves a clean tree with "ours" and without new.txt, so the reopened merge can be
  // ended like any other.
  await ops.send({ type: "RECONCILE_REQUESTED" });
  await ops.reaches({ type: "conflicted" });
  const cancelled = { banner: { message: "Sync cancelled" } };
  expect(await ops.run({ type: "merge-abort" })).toMatchObject(cancelled);
  expect([...state(), inHead()]).toEqual(["", "ours\n", "", ["page.ts"]]);

  // The user resolves and stages page.ts himself, and the build answer merely adds more.txt. Its
  // commit concludes the merge, but the undo must remove just that file: new.txt is still in HEAD
  // afterwards.
  merge();
  app.write({ "page.ts": "both\n" });
  app.git("add", "page.ts");
  await buildWrites("more.txt", "more\n");
  expect(app.git("log", "--merges", "--format=%s")).toBe("Merge branch 'theirs'");
  await undo();
  expect([status(), read("more.txt"), inHead()]).toEqual(["", null, ["new.txt", "page.ts"]]);
});

// The user's drafts are committed together with the merge, so the undo has to part them again.
// They must come back unstaged, because git's abort of a merge drops staged changes and keeps
// unstaged ones.
test("a merge that is opened again holds nothing of the user's own, so its end leaves that alone", async () => {
  const { app, read, status, undo, agentWrites } = await setUp({
    "old.txt": "old\n",
    "mine.txt": "",
  });
  app.git("checkout", "--quiet", "-b", "theirs");
  commit(app, { "old.txt": "theirs\n" });
  app.git("checkout", "--quiet", "main");
  // There git writes no markers.
  app.git("rm", "--quiet", "old.txt");
  commit(app, {});
  // One side has deleted old.txt and the other changed it. git then leaves the changed text on the
  // disk and reports DU, so an open conflict can't be recognised by markers alone.
  expect(() => app.git("merge", "theirs")).toThrow();
  await agentWrites("old.txt", "both\n");
  app.write({ "mine.txt": "mine\n", "draft.txt": "draft\n" });
  const change = { appId: app.id, message: "All" };
  await host.window.request(gitContracts.commitChanges, change);
  await undo();
  // The merge is open again with their text in old.txt, mine.txt is changed but not staged, and
  // draft.txt is untracked. That is the state from which the abort below can leave both drafts
  // alone.
  expect([status(), read("old.txt")]).toEqual(["M mine.txt\nDU old.txt\n?? draft.txt", "theirs\n"]);
  const ops = await openGitHubOps(host.window, app.id);
  await ops.send({ type: "RECONCILE_REQUESTED" });
  await ops.reaches({ type: "conflicted" });
  await ops.run({ type: "merge-abort" });
  expect([status(), read("old.txt")]).toEqual(["M mine.txt\n?? draft.txt", null]);
  expect([read("mine.txt"), read("draft.txt")]).toEqual(["mine\n", "draft\n"]);
});

test.each(["cherry-pick theirs", "stash pop"])(
  "no commit takes the markers of git %s for text that an undo has brought back",
  async (command) => {
    const { app, read, status, undo, buildWrites } = await setUp({ "page.ts": "one\nend\n" });
    app.git("switch", "--quiet", "--create=theirs");
    commit(app, { "page.ts": "theirs\nend\n" });
    app.git("switch", "--quiet", "main");
    // The stash gets the same text as the branch, so either command runs into the same conflict
    // with "ours" in the first line. The line "end" is common to the three texts.
    app.write({ "page.ts": "theirs\nend\n" });
    app.git("stash", "--quiet");
    commit(app, { "page.ts": "ours\nend\n" });
    expect(() => app.git(...command.split(" "))).toThrow();
    const marked = read("page.ts");
    await buildWrites("page.ts", "both\nend\n");
    await undo();
    expect([status(), read("page.ts")]).toEqual(["UU page.ts", marked]);
    const change = { appId: app.id, message: "Undone" };
    const saved = host.window.request(gitContracts.commitChanges, change);
    await expect(saved).rejects.toThrow("markers");
    // git can check out their side only if the index still has a separate stage for it. So this
    // proves more than the UU in the status does.
    app.git("checkout", "--theirs", "page.ts");
    expect(read("page.ts")).toBe("theirs\nend\n");
  },
);

test.each([
  ["merge", ["merge", "--quiet", "theirs"]],
  ["rebase", ["rebase", "--quiet", "theirs"]],
  ["checkout", ["checkout", "--quiet", "theirs"]],
])("an undo leaves the commits that a %s of the agent has brought", async (_, args) => {
  const { app, read, status, undo, send } = await setUp({ "page.txt": "one\n\n\n\nend\n" });
  // With the setting for line ends below, the files on the disk have other line breaks than the
  // expected strings, and the undo is not judged by that.
  const text = (file: string) => read(file)?.replaceAll("\r\n", "\n");
  writeSettings({ agentToolConsents: { execute_command: "always" } });
  // The commits on both branches get one fixed committer date, so their times do not tell which
  // came first. The real clock applies again before the turn begins.
  vi.stubEnv("GIT_COMMITTER_DATE", "2026-01-01T00:00:00Z");
  app.git("checkout", "--quiet", "-b", "theirs");
  commit(app, { "page.txt": "theirs\n\n\n\nend\n", "new.txt": "new\n" });
  app.git("checkout", "--quiet", "main");
  commit(app, { "mine.txt": "mine\n" });
  vi.unstubAllEnvs();
  // As on Windows, where git gives the files other line ends than its commits have.
  app.git("config", "core.autocrlf", "true");
  app.git("rm", "--quiet", "--cached", "-r", ".");
  // With the index emptied first, the reset writes all tracked files anew, and so with the line
  // ends of the new setting. Files that git considered unchanged would otherwise have kept their
  // old ones.
  app.git("reset", "--quiet", "--hard");
  app.write({ "draft.txt": "draft" });
  // The edit is on the last line while their commit changes the first, so the two can be told
  // apart: the undo must give "end" back and keep "theirs".
  const edit = { file_path: "page.txt", search: "end", replace: "END" };
  model.reply(
    { tools: { execute_command: { command: "git", args } } },
    { tools: { execute_command: { command: "sh", args: ["-c", "echo made > made.txt"] } } },
    { tools: { read_file: { file_path: "page.txt" } } },
    { tools: { search_replace: edit } },
    "Done.",
  );
  await send("Get their changes, and shout", "local-agent");
  // The command's new first line and the agent's own last line are now in one file, before the
  // undo has to separate them.
  expect([text("page.txt"), text("made.txt")]).toEqual(["theirs\n\n\n\nEND\n", "made\n"]);

  expect((await undo()).message).toContain("new.txt");
  expect([text("page.txt"), text("new.txt")]).toEqual(["theirs\n\n\n\nend\n", "new\n"]);
  // Apart from the user's draft nothing is left over: made.txt is gone, and page.txt equals the
  // version that the command has brought.
  expect(status()).toBe("?? draft.txt");
});

// Two turns with opposite ends. In the first the merge is aborted, so the undo goes back to "ours"
// as if it had not been tried. In the second it is committed, and then the resolution belongs to
// the history and has to stay.
test("an undo leaves the conflict that the agent has resolved in a merge of its own", async () => {
  const { app, read, status, undo, send } = await setUp();
  writeSettings({ agentToolConsents: { execute_command: "always" } });
  app.git("checkout", "--quiet", "-b", "theirs");
  commit(app, { "page.txt": "theirs\n", "new.txt": "new\n" });
  app.git("checkout", "--quiet", "main");
  commit(app, { "page.txt": "ours\n" });
  const git = (...args: string[]) => ({ tools: { execute_command: { command: "git", args } } });
  model.reply(
    git("merge", "theirs"),
    { tools: { read_file: { file_path: "page.txt" } } },
    { tools: { write_file: { file_path: "page.txt", content: "half\n" } } },
    git("merge", "--abort"),
    { tools: { read_file: { file_path: "page.txt" } } },
    { tools: { write_file: { file_path: "page.txt", content: "ours, too\n" } } },
    "Done.",
  );
  await send("Try to merge", "local-agent");
  expect(read("page.txt")).toBe("ours, too\n");
  await undo();
  expect([read("page.txt"), status()]).toEqual(["ours\n", ""]);

  model.reply(
    git("merge", "theirs"),
    { tools: { read_file: { file_path: "page.txt" } } },
    { tools: { write_file: { file_path: "page.txt", content: "both\n" } } },
    git("commit", "--all"),
    { tools: { write_file: { file_path: "more.txt", content: "more\n" } } },
    "Done.",
  );
  await send("Merge theirs", "local-agent");
  expect([read("page.txt"), status()]).toEqual(["both\n", "?? more.txt"]);
  // The message names page.txt because the answer's own text stays in it: it is part of the merge
  // commit. The file written after that commit is removed, which the empty status shows.
  expect((await undo()).message).toContain("page.txt");
  expect([read("page.txt"), read("new.txt"), status()]).toEqual(["both\n", "new\n", ""]);
});

// The user saves one file and deletes a folder while the answer is running, and the answer changes
// an ignored secret file and deletes an ignored folder. Git knows nothing of the latter, so they
// can only come back from copies made by the tools.
test("what the user changes during a turn stays, and ignored files come back", async () => {
  const { app, chat, read, undo, redo } = await setUp({
    "page.txt": "one\n",
    ".gitignore": "data/\n.env.local\n",
    "old/a.txt": "a",
  });
  app.write({ ".env.local": "KEY=mine", "data/orders.db": "orders" });
  // The model is shown the file with its secret masked, so its search text has to be the masked
  // form. The tool must find the real line by that, and the undo bring the real value back.
  const shown = maskSecrets("KEY=mine", ".env.local");
  // Keeps the turn open: the text appears, but the request does not end before endWithToolCall.
  // What happens in between falls surely within the turn.
  const answer = model.stream("Working");
  const intent = await chat.submit("Clean up", { requestedChatMode: "local-agent" });
  await chat.shows("Working");
  await host.window.request(appContracts.editAppFile, {
    appId: app.id,
    filePath: "page.txt",
    content: "saved by the user\n",
  });
  await host.window.request(fileManagerContracts.deletePaths, { appId: app.id, paths: ["old"] });
  // These are queued while the stream is still open and serve the requests after its tool call.
  // Queued after the call, they could come too late for the next request.
  model.reply(
    { tools: { search_replace: { file_path: "/.env.local", search: shown, replace: "KEY=" } } },
    { tools: { delete_file: { file_path: join(app.folder, "data") } } },
    "Done.",
  );
  answer.endWithToolCall("write_file", { file_path: "new.txt", content: "new" });
  await chat.completionOf(intent);
  const written = () => [read(".env.local"), read("data/orders.db"), read("new.txt")];
  expect(written()).toEqual(["KEY=", null, "new"]);

  await undo();
  expect(written()).toEqual(["KEY=mine", "orders", null]);
  // Both changes were made by the user through the host during the turn, so they are no part of
  // the answer, although they lie between its beginning and its end.
  expect([read("page.txt"), read("old/a.txt")]).toEqual(["saved by the user\n", null]);
  await redo();
  expect(written()).toEqual(["KEY=", null, "new"]);
  await undo();
  expect(written()).toEqual(["KEY=mine", "orders", null]);
});

// The agent works with a text that is twice out of date. Its edits must be refused until it has
// read the file, and the undo has to return to the text right before its accepted write, "mine,
// again", and not to "one" from the start of the turn.
test("what another program changes during a turn is neither overwritten nor undone", async () => {
  const { app, chat, read, undo } = await setUp({ "page.txt": "one\n", "other.txt": "two\n" });
  const answer = model.stream("Working");
  const intent = await chat.submit("Rewrite the page", { requestedChatMode: "local-agent" });
  await chat.shows("Working");
  app.write({ "page.txt": "mine\n", "other.txt": "mine, too\n" });
  const write = (content: string) => ({ file_path: "page.txt", content });
  model.reply(
    { tools: { read_file: { file_path: "page.txt" } } },
    { tools: { write_file: write("mine and the agent's\n") } },
    "Done.",
  );
  // This stream serves the second request, ahead of the three replies queued above. The order is
  // thus the first write, this edit, then the read, the accepted write and the closing text.
  const next = model.stream();
  answer.endWithToolCall("write_file", write("the agent's\n"));
  // The second request shows that the first tool call is done, so the file changes between two
  // tool calls and not during one.
  await next.requested;
  app.write({ "page.txt": "mine, again\n" });
  const edit = { file_path: "page.txt", search: "mine", replace: "ours" };
  next.endWithToolCall("search_replace", edit);
  await chat.completionOf(intent);
  // The last request contains the results of the earlier calls, so a refusal can be found there
  // after the turn.
  expect(JSON.stringify(model.requests.at(-1))).toContain(
    "page.txt has a text that you have not seen",
  );
  expect(read("page.txt")).toBe("mine and the agent's\n");

  await undo();
  expect([read("page.txt"), read("other.txt")]).toEqual(["mine, again\n", "mine, too\n"]);
});

// Agent and program take turns with one file. The undo has to reverse two separate edits of the
// agent, "one" to "ONE" and that to "First", and keep the lines "mine" and "mine, too" that came
// between and after them. The blank lines keep the changes apart, so they can be merged.
test("what another program adds to a file after the agent has written it outlasts an undo", async () => {
  const { app, chat, read, undo } = await setUp({ "page.txt": "one\n\n\n\nfive\n" });
  const answer = model.stream("Working");
  const intent = await chat.submit("Rewrite the page", { requestedChatMode: "local-agent" });
  await chat.shows("Working");
  const second = model.stream("More");
  answer.endWithToolCall("write_file", { file_path: "page.txt", content: "ONE\n\n\n\nfive\n" });
  // The text of the second request appears only after the first write has returned, so the
  // program's change surely comes after it.
  await chat.shows("More");
  app.write({ "page.txt": "ONE\n\n\n\nmine\n" });
  const third = model.stream("Nearly done");
  const edit = { file_path: "page.txt", search: "ONE", replace: "First" };
  second.endWithToolCall("search_replace", edit);
  await chat.shows("Nearly done");
  app.write({ "page.txt": "First\n\nmine, too\n\nmine\n" });
  third.end();
  await chat.completionOf(intent);

  await undo();
  expect(read("page.txt")).toBe("one\n\nmine, too\n\nmine\n");
});

// A command of the answer changes the files, but a save of the user during its run would look the
// same. So the host can't decide and lists them as doubtful, unless the new text plainly carries
// on the answer's own, as "(b);" does with "b".
test("an undo asks about what may be the user's, and leaves it beside the answer's own lines", async () => {
  const { app, chat, preview, read, send } = await setUp({
    "page.txt": "one\n\n\n\nfive\n",
    "style.txt": "a\n",
    "title.txt": "a\n",
  });
  writeSettings({ agentToolConsents: { execute_command: "always" } });
  const edit = (file_path: string, search: string, replace: string) => ({
    tools: { search_replace: { file_path, search, replace } },
  });
  // The user saves two files meanwhile, one where the answer has changed it, too. A formatter goes over the third.
  const script =
    "sed -i s/five/mine/ page.txt; sed -i s/b/mine/ title.txt; sed -i 's/b/(b);/' style.txt; sleep 2.1";
  // The agent's edits come before the command, so each file already has a line of the answer. In
  // page.txt the script changes another line, in title.txt it replaces the answer's line, and in
  // style.txt it wraps it. The sleep makes the command run long enough for a save in between to be
  // likely.
  model.reply(
    { tools: { read_file: { file_path: "page.txt" } } },
    { tools: { read_file: { file_path: "style.txt" } } },
    { tools: { read_file: { file_path: "title.txt" } } },
    edit("page.txt", "one", "ONE"),
    edit("style.txt", "a", "b"),
    edit("title.txt", "a", "b"),
    { tools: { execute_command: { command: "sh", args: ["-c", script] } } },
    "Done.",
  );
  await send("Shout", "local-agent");
  const messageId = (await chat.load()).messages.at(-1)!.id;
  const answer = { chatId: chat.id, messageId };
  const changes = versionContracts.findLaterChanges;
  // No file has been changed after the turn, so the list of later changes is empty. style.txt is
  // missing among the doubtful ones, as its change is taken for the answer's.
  expect(await host.window.request(changes, { appId: app.id, ...answer })).toMatchObject({
    files: [],
    doubtful: ["page.txt", "title.txt"],
  });

  await preview.run({ type: "UNDO", ...answer, overwrite: true, leavesDoubtful: true });
  // With the doubtful parts left, the undo still takes back what is surely the answer's: "ONE"
  // becomes "one" above the kept "mine". In title.txt nothing of the answer remains, and the
  // formatted line goes back to "a".
  expect(["page.txt", "title.txt", "style.txt"].map(read)).toEqual([
    "one\n\n\n\nmine\n",
    "mine\n",
    "a\n",
  ]);
});

// Entries change all the time while an app is used, so a question at each change would be noise.
// What matters is whether something that was there at the answer is missing now. The test covers
// JSON files, a committed file, a database and a large file, and in the end both answers to the
// question.
test("an undo asks about entries only where some are missing since the answer", async () => {
  const { app, chat, preview, read, undo, agentWrites } = await setUp({
    ".gitignore": ".data/\nstored/\n",
    "committed.db": "1 member",
  });
  app.write({ "stored/a.sqlite": "" });
  // Its rows are still in the log beside it.
  const database = new Sqlite(join(app.folder, "stored/a.sqlite"));
  onTestFinished(() => void database.close());
  // In this mode new rows stand in a log file beside the database until they are moved over. A
  // comparison of the main file alone would see neither the row nor its deletion, so the
  // connection is kept open during the test.
  database.exec("PRAGMA journal_mode = WAL; CREATE TABLE sales (id); INSERT INTO sales VALUES (1)");
  app.write({ ".data/members.json": "[1]", ".data/film.mp4": "long" });
  await agentWrites("server.ts", "DROP TABLE members");
  const messageId = (await chat.load()).messages.at(-1)!.id;
  const answer = { chatId: chat.id, messageId };
  const ask = () =>
    host.window.request(versionContracts.findLaterChanges, { appId: app.id, ...answer });
  // He goes on with the app.
  app.write({ ".data/members.json": "[1, 2]", "committed.db": "1 member, 2 members" });
  // "[1]" has grown to "[1, 2]" and the other file by a member. Nothing is missing, so there is
  // nothing to ask about.
  expect(await ask()).toMatchObject({ doubtful: [] });

  // Now the old entries are gone. new.json is empty, too, but it did not exist at the answer, so
  // it has lost nothing and must not be listed.
  app.write({ ".data/members.json": "[]", ".data/new.json": "[]", "committed.db": "" });
  database.exec("DELETE FROM sales");
  app.write({ ".data/film.mp4": "too large to be kept" });
  // Removes the kept content of the film, which is found by a name made from its bytes. For a file
  // without a kept copy there is nothing to bring back, so it is not asked about although it has
  // changed.
  rmSync(locateContent(nameOf(Buffer.from("long"))));
  const doubtful = [".data/members.json", "committed.db"];
  expect(await ask()).toMatchObject({ files: [], doubtful: [...doubtful, "stored/a.sqlite"] });
  // The table has one row again, as at the answer, but another one. The undo still asks, so a mere
  // count of rows would not do.
  database.exec("INSERT INTO sales VALUES (2)");
  expect((await undo()).message).toContain("were changed a moment ago");
  const stored = () => [...doubtful, ".data/new.json"].map(read);
  // The user chooses to leave the entries: the code is undone and the emptied files stay as they
  // are.
  await preview.run({ type: "UNDO", ...answer, overwrite: true, leavesDoubtful: true });
  expect([read("server.ts"), stored()]).toEqual([null, ["[]", "", "[]"]]);
  // The redo allows a second undo with the other choice. Without leavesDoubtful the entries of the
  // answer's time return, and new.json is again left alone.
  await preview.run({ type: "REDO", chatId: chat.id, overwrite: false });
  await preview.run({ type: "UNDO", ...answer, overwrite: true });
  expect([read("server.ts"), stored()]).toEqual([null, ["[1]", "1 member", "[]"]]);
});

// The script touches both files, but typed.txt seems to have been saved a moment before, so its
// change may hide something of the user's. The old file can only have been changed by the
// commands, and is undone without a question.
test("of what a short script has changed, only what was saved just before is asked about", async () => {
  const { app, chat, preview, read, send } = await setUp({
    "a.txt": "a\n\n\nend\n",
    "typed.txt": "a\n",
  });
  writeSettings({ agentToolConsents: { execute_command: "always" } });
  // Sets the times of the files by minutes from now: one lies a minute back, the other a minute
  // ahead, so it still counts as fresh however long the test takes to reach the script.
  for (const [file, minutes] of [
    ["a.txt", -1],
    ["typed.txt", 1],
  ] as const) {
    const time = new Date(Date.now() + minutes * 60_000);
    utimesSync(join(app.folder, file), time, time);
  }
  // Else they could still be in the middle of a save.
  await wait(100);
  const run = (command: string, ...args: string[]) => ({
    tools: { execute_command: { command, args } },
  });
  const script = "sed -i s/a/b/ *.txt";
  // The first command changes "end" in a.txt by itself, and the second goes through a shell, which
  // is needed to expand the pattern for both files.
  model.reply(run("sed", "-i", "s/end/END/", "a.txt"), run("sh", "-c", script), "Done.");
  await send("Shout", "local-agent");
  const answer = { chatId: chat.id, messageId: (await chat.load()).messages.at(-1)!.id };
  const changes = versionContracts.findLaterChanges;
  expect(read("a.txt")).toBe("b\n\n\nEND\n");
  // This line is added after the turn, between the two lines that the commands have changed. It
  // does not collide with them, so a.txt stays out of both lists, and the undo restores "a" and
  // "end" around it.
  app.write({ "a.txt": "b\ntyped since\n\n\nEND\n" });
  expect(await host.window.request(changes, { appId: app.id, ...answer })).toMatchObject({
    files: [],
    doubtful: ["typed.txt"],
  });
  await preview.run({ type: "UNDO", ...answer, overwrite: true, leavesDoubtful: true });
  expect(read("a.txt")).toBe("a\ntyped since\n\n\nend\n");
});

// A merge and a discarding of changes are run for the user while the answer is being written.
// Their results are found on the disk at the end of the turn like the answer's own file, yet the
// undo may remove new.txt alone.
test("what git changes for the user during a turn stays", async () => {
  const { app, chat, read, undo } = await setUp({ "page.txt": "one\n", "b.txt": "b\n" });
  app.git("checkout", "--quiet", "-b", "other");
  commit(app, { "theirs.txt": "theirs", "b.txt": "merged\n" });
  app.git("checkout", "--quiet", "-");
  const ops = await openGitHubOps(host.window, app.id);
  const answer = model.stream("Working");
  const intent = await chat.submit("Add a page", { requestedChatMode: "local-agent" });
  await chat.shows("Working");
  await ops.run({ type: "merge", branch: "other" });
  // The draft is made and thrown away within the turn, so page.txt ends as it began. Neither
  // "draft" nor a deletion may come out of the undo.
  app.write({ "page.txt": "draft" });
  const files = await host.window.request(gitContracts.getUncommittedFiles, { appId: app.id });
  await host.window.request(gitContracts.discardChanges, { appId: app.id, files });
  model.reply("Done.");
  answer.endWithToolCall("write_file", { file_path: "new.txt", content: "new" });
  await chat.completionOf(intent);

  await undo();
  expect(["theirs.txt", "b.txt", "page.txt", "new.txt"].map(read)).toEqual([
    "theirs",
    "merged\n",
    "one\n",
    null,
  ]);
});

// The other chat's turn begins while both answers of the first chat are in place and ends after
// they were undone. An undo that went back to the state at that turn's start would bring "two" and
// a.txt back, so it may reverse just what that answer itself wrote.
test("an undo stays when the answer that another chat wrote meanwhile is undone", async () => {
  const { app, read, preview, undo, agentWrites } = await setUp();
  await agentWrites("page.txt", "two\n");
  await agentWrites("a.txt", "a");
  const other = await TestChat.open(host.window, host.addChat(app.id));
  const answer = model.stream("Working");
  const intent = await other.submit("Add a page", { requestedChatMode: "local-agent" });
  await other.shows("Working");
  await undo();
  await undo();
  model.reply("Done.");
  answer.endWithToolCall("write_file", { file_path: "b.txt", content: "b" });
  await other.completionOf(intent);
  const state = () => ["page.txt", "a.txt", "b.txt"].map(read);
  expect(state()).toEqual(["one\n", null, "b"]);

  const messageId = (await other.load()).messages.at(-1)!.id;
  await preview.run({ type: "UNDO", chatId: other.id, messageId, overwrite: false });
  expect(state()).toEqual(["one\n", null, null]);
});

// Combines what git can't tell about the folder: files that it ignores, files in a repository of
// their own within the app, and changes that another chat makes during the same turn.
test("an undo knows ignored files and inner repositories, and what another chat has done", async () => {
  const rules = { ".gitignore": "data/\n" };
  const { app, chat, read, undo } = await setUp({ ...rules, "old/a.txt": "a", "dir/b.txt": "b" });
  app.write({ "data/shop.db": "1 order", "inner/mine.txt": "draft", "inner/more.txt": "more" });
  // With its own repository, git in the app's folder no longer lists the files below inner, so
  // they have to be followed in another way.
  app.git("init", "--quiet", "inner");
  const answer = model.stream("Working");
  const intent = await chat.submit("Clean up", { requestedChatMode: "local-agent" });
  await chat.shows("Working");
  // The orders change after the turn has begun but before the agent deletes the folder. The undo
  // must return "2 orders", the state right before the deletion, and not the "1 order" from the
  // start.
  app.write({ "data/shop.db": "2 orders" });
  const edit = { appId: app.id, filePath: "inner/saved.txt", content: "saved" };
  await host.window.request(appContracts.editAppFile, edit);
  const other = await TestChat.open(host.window, host.addChat(app.id));
  model.reply(
    { tools: { rename_file: { from: "dir", to: "moved" } } },
    { tools: { delete_file: { file_path: "old" } } },
    "Done.",
  );
  await other.send("Tidy up", { requestedChatMode: "local-agent" });
  // Queued only after the other chat has finished, because its turn would otherwise have taken
  // these replies: both chats draw on the same model.
  model.reply(
    { tools: { delete_file: { file_path: "inner/mine.txt" } } },
    { tools: { write_file: { file_path: "data/new.txt", content: "new" } } },
    "Done.",
  );
  answer.endWithToolCall("delete_file", { file_path: "data" });
  await chat.completionOf(intent);
  expect(["data/shop.db", "inner/mine.txt", "data/new.txt"].map(read)).toEqual([null, null, "new"]);

  await undo();
  expect(["data/shop.db", "inner/mine.txt", "data/new.txt"].map(read)).toEqual([
    "2 orders",
    "draft",
    null,
  ]);
  expect(["inner/more.txt", "inner/saved.txt"].map(read)).toEqual(["more", "saved"]);
  // The rename and the deletion were done by the other chat and stay when this answer is undone.
  expect(["moved/b.txt", "dir/b.txt", "old/a.txt"].map(read)).toEqual(["b", null, null]);
});

// By rewriting .gitignore an answer makes data visible to git that were ignored before. They look
// like new files of the answer then, and an undo that went by git's view alone would delete them.
test("no undo touches data that git ignores, unless the answer changed it", async () => {
  const rules = "data/\n*.db\n";
  const { app, read, undo, redo, ...turns } = await setUp({ "page.txt": "", ".gitignore": rules });
  app.write({ "data/a.txt": "a", "shop.db": "1 order" });
  const state = () => [".gitignore", "data/a.txt", "shop.db"].map(read);
  // The only answer here that changes the database itself, with "1 order" before it. It is undone
  // last, after many steps that must have left its former text untouched.
  await turns.agentWrites("shop.db", "empty");
  app.write({ "shop.db": "2 orders" });
  for (const change of [turns.agentWrites, turns.buildWrites]) {
    // Build mode shows no such file, and asks for the tag again.
    if (change === turns.buildWrites)
      model.reply(formatResponseTag("write", { path: ".gitignore" }, "dist"));
    // From now on git sees the data, as if the answer had made them.
    await change(".gitignore", "dist");
    // The data go on changing while git sees them. Undo and redo must both leave "3 orders", which
    // is neither the state before the answer nor the one after it.
    app.write({ "shop.db": "3 orders" });
    await undo();
    expect(state()).toEqual([rules, "a", "3 orders"]);
    await redo();
    expect(state()).toEqual(["dist\n", "a", "3 orders"]);
    await undo();
  }
  // A rename does change the data file, so in this case the undo has to move it back, with its
  // present content.
  model.reply(formatResponseTag("rename", { from: "shop.db", to: "old.txt" }));
  await turns.send("Rename it", "build");
  await undo();
  expect(state()).toEqual([rules, "a", "3 orders"]);
  // Now the first answer is reached. Its text "empty" has been replaced by later orders, so the
  // undo asks, and only with permission goes back to "1 order".
  expect((await undo()).message).toContain("were changed a moment ago: shop.db");
  await undo({ overwrite: true });
  expect(state()).toEqual([rules, "a", "1 order"]);
});

// None of the three answers has changed a file: one is mere text, one asks for a deletion that is
// refused, and one is a proposal without approval. Their undos have no version to go back to, and
// must not take the user's draft for part of an answer.
test("answers that were not applied can be undone beside uncommitted changes", async () => {
  const { app, chat, undo, buildWrites } = await setUp();
  app.write({ "mine.txt": "draft" });
  const refused = formatResponseTag("delete", { path: ".git" });
  for (const answer of ["Because.", refused]) {
    model.reply(answer);
    await chat.send("Go on", { requestedChatMode: "build" });
  }
  writeSettings({ autoApproveChanges: false });
  await buildWrites("page.txt", "proposed");
  for (let n = 0; n < 3; n++) await undo();
  expect([await chat.texts(), app.git("status", "--porcelain")]).toEqual([[], "?? mine.txt"]);
});

// Shows the three outcomes for one file. A change far from the answer's line needs no question, a
// change of that very line does, and with permission to overwrite the user's text is put aside in
// a folder.
test("later changes are kept, merged or asked about", async () => {
  const lines = "a\nb\nc\nd\ne\n";
  const { app, chat, read, undo, agentWrites } = await setUp({ "list.txt": lines });
  await agentWrites("list.txt", lines.replace("a", "A"));
  // The answer changed the first line and the user the last, so the two can be merged and the list
  // is empty.
  app.write({ "list.txt": "A\nb\nc\nd\nmine\n" });
  const { messages } = await chat.load();
  const request = { appId: app.id, chatId: chat.id, messageId: messages.at(-1)!.id };
  const findLater = async () =>
    (await host.window.request(versionContracts.findLaterChanges, request))?.files;
  expect(await findLater()).toEqual([]);

  // The user's text stands where the answer had put "A". Taking the answer back would mean
  // deciding about that line, so the file is listed and the plain undo changes nothing.
  app.write({ "list.txt": "mine\nb\nc\nd\ne\n" });
  expect(await findLater()).toEqual(["list.txt"]);
  expect((await undo()).message).toContain("were changed a moment ago: list.txt");
  expect([read("list.txt"), (await chat.texts()).length]).toEqual(["mine\nb\nc\nd\ne\n", 2]);
  // The folder with the copies is the last thing in the message. It must hold the text that was
  // overwritten, under the file's own name.
  const [, copies = ""] = /folder (.*)$/.exec((await undo({ overwrite: true })).message!) ?? [];
  expect(read("list.txt")).toBe(lines);
  expect(readFileSync(join(copies, "list.txt"), "utf8")).toBe("mine\nb\nc\nd\ne\n");
});

test("an undo leaves the version that the user has restored since as it is", async () => {
  const { app, preview, read, undo, redo, agentWrites } = await setUp({ "app.txt": "a\nb\n" });
  const versionId = commit(app, { "app.txt": "a\nb\n", "other.txt": "" });
  commit(app, { "app.txt": "a\npage\nb\n", "page.txt": "page\n" });
  await agentWrites("app.txt", "a\npage\nbutton\nb\n");
  await agentWrites("page.txt", "page\nbutton\n");
  await preview.run({ type: "RESTORE", versionId });
  const files = () => [read("app.txt"), read("page.txt")];
  for (const step of [undo, undo, redo, redo]) {
    expect((await step()).kind).not.toBe("error");
    expect(files()).toEqual(["a\nb\n", null]);
  }
  // Now the user edits app.txt himself. The first undo is about page.txt and passes, the second is
  // about app.txt and has to ask, since the text is no longer the restored one.
  app.write({ "app.txt": "a\nmine\n" });
  await undo();
  expect((await undo()).message).toContain("were changed a moment ago: app.txt");
});

// The last answer turned red into blue, and the restored first version is blue as well. Judged by
// content alone, the answer would seem to be in place, and its undo would bring red into a version
// that had never had it.
test("an undo brings nothing of later versions into a restored one that looks like the answer", async () => {
  const { app, preview, read, undo, buildWrites } = await setUp({ "a.css": "blue" });
  const versionId = app.git("rev-parse", "HEAD");
  for (const color of ["red", "blue"]) await buildWrites("a.css", color);
  commit(app, { "b.css": "" });
  await preview.run({ type: "RESTORE", versionId });
  await undo();
  expect([read("a.css"), app.git("status", "--porcelain")]).toEqual(["blue", ""]);
});

// The agent's first file was not committed at the moment to which the chat goes back. The restore
// has to bring it back all the same, and the fork has to know it as that answer's work, so that an
// undo there can remove it.
test("an undo takes back an answer that was not committed at the moment that is restored", async () => {
  const { chat, read, preview, agentWrites } = await setUp();
  await agentWrites("a.txt", "a");
  await agentWrites("b.txt", "b");
  const { messages } = await chat.load();
  const place = { chatId: chat.id, messageId: messages[2]!.id, restoreCodebase: true };
  const { createdChatId } = await preview.run({ type: "RESTORE_TO_MESSAGE", ...place });
  const files = () => ["a.txt", "b.txt"].map(read);
  expect(files()).toEqual(["a", null]);
  const fork = await TestChat.open(host.window, createdChatId!);
  const messageId = (await fork.load()).messages.at(-1)!.id;
  await preview.run({ type: "UNDO", chatId: fork.id, messageId, overwrite: false });
  expect(files()).toEqual([null, null]);
});

// The restored version contains "mine", written over the answer's "two", so the undo would remove
// a later text and has to ask. That the text came back by a restore and not by an edit makes no
// difference.
test("an undo asks when the version that was restored has the answer and later changes", async () => {
  const { app, preview, read, undo, redo, agentWrites } = await setUp({ "a.txt": "one\n" });
  await agentWrites("a.txt", "two\n");
  const versionId = commit(app, { "a.txt": "mine\n" });
  commit(app, { "a.txt": "other\n" });
  await preview.run({ type: "RESTORE", versionId });
  expect((await undo()).message).toContain("were changed a moment ago: a.txt");
  await undo({ overwrite: true });
  commit(app, { "b.txt": "b" });
  // The redo returns to "mine", the text that the undo had replaced, and not to "two" of the
  // answer. The commit between them concerns another file and must not disturb this.
  await redo();
  expect(read("a.txt")).toBe("mine\n");
  await undo({ overwrite: true });
  expect(read("a.txt")).toBe("one\n");
});

// Three of the files have a staged text, one of them with a further change that is not staged, one
// is unchanged and one does not exist. The answer overwrites the five, and the undo must restore
// disk and index separately. The cached diff shows the text in the index, which the status alone
// would not.
test("an undo leaves staged what the user had staged before the answer, and nothing of the answer", async () => {
  const files = { "page.txt": "one\n", "part.txt": "one\n", "more.txt": "one\n" };
  const { app, status, undo, redo, send } = await setUp(files);
  const approved = { "page.txt": "approved\n", "part.txt": "approved\n", "new.txt": "approved\n" };
  app.write(approved);
  app.git("add", ...Object.keys(approved));
  app.write({ "part.txt": "approved\nnot yet\n" });
  const before = [status(), app.git("diff", "--cached")];
  const paths = [...Object.keys(files), "new.txt", "newer.txt"];
  const tools = (name: string, more: object) =>
    paths.map((path) => ({ tools: { [name]: { file_path: path, ...more } } }));
  model.reply(...tools("read_file", {}), ...tools("write_file", { content: "worse\n" }), "Done.");
  await send("Change all", "local-agent");
  const changed = [status(), app.git("diff", "--cached")];

  await undo();
  expect([status(), app.git("diff", "--cached")]).toEqual(before);
  await redo();
  expect([status(), app.git("diff", "--cached")]).toEqual(changed);
  // The user stages two files as the answer has left them. These index entries hold nothing but
  // the answer's text, so the undo has to remove them, although it was the user who put them
  // there.
  app.git("add", "more.txt", "newer.txt");
  await undo();
  expect([status(), app.git("diff", "--cached")]).toEqual(before);
});

// The draft has three forms: "first" in the answer's version, two lines in the index and three on
// the disk. The undo makes the draft uncommitted again, and must keep the middle one, the user's
// choice for his next commit.
test("an undo leaves staged what the user has chosen of drafts that the version of the answer held", async () => {
  const { app, undo, buildWrites } = await setUp();
  app.write({ "draft.txt": "first\n" });
  await buildWrites("new.txt", "new\n");
  app.write({ "draft.txt": "first\nsecond\n" });
  app.git("add", "draft.txt");
  app.write({ "draft.txt": "first\nsecond\nthird\n" });
  await undo();
  expect(app.git("show", ":draft.txt")).toBe("first\nsecond");
});

// local.ini is no longer tracked but still on the disk, and was part of the version before the
// answer. Going back to that version would track it again, and the next build answer would then
// commit its new content.
test("no version holds again what the user has ceased to track, also after an undo", async () => {
  const { app, read, undo, buildWrites } = await setUp({ "page.txt": "one\n", "local.ini": "a" });
  app.git("rm", "--quiet", "--cached", "local.ini");
  app.write({ ".gitignore": "local.ini\n", "local.ini": "secret" });
  const listCommitted = () => app.git("ls-tree", "--name-only", "HEAD");
  await buildWrites("new.txt", "new\n");
  expect(listCommitted()).toBe(".gitignore\nnew.txt\npage.txt");
  await undo();
  await buildWrites("newer.txt", "new\n");
  expect([listCommitted(), read("local.ini")]).toEqual([
    ".gitignore\nnewer.txt\npage.txt",
    "secret",
  ]);
});

// Sets up index states that a plain reset would flatten: a conflict with several stages, a staged
// deletion, a file that is untracked but still on the disk, and a staged text whose file the agent
// deletes.
test("an undo leaves conflicts, staged deletions and what the agent had deleted as the index held them", async () => {
  const names = ["both.txt", "gone.txt", "secret.txt", "staged.txt"];
  const { app, status, undo, redo, send } = await setUp(
    Object.fromEntries(names.map((name) => [name, "one\n"])),
  );
  app.write({ "both.txt": "mine\n" });
  app.git("stash", "--quiet");
  commit(app, { "both.txt": "theirs\n" });
  expect(() => app.git("stash", "pop")).toThrow();
  app.git("rm", "--quiet", "gone.txt");
  app.git("rm", "--quiet", "--cached", "secret.txt");
  app.write({ "staged.txt": "approved\n" });
  app.git("add", "staged.txt");
  // The listing with stages shows the content and the stage of each index entry, so a conflict
  // that was silently resolved would be noticed even if the files had the same text.
  const readState = () => [status(), app.git("ls-files", "--stage")];
  const before = readState();
  const write = (path: string) => ({ write_file: { file_path: path, content: "two\n" } });
  // gone.txt is not read first, as it is not on the disk. The other two have texts that the model
  // must have seen before it writes.
  model.reply(
    ...["both.txt", "secret.txt"].map((path) => ({ tools: { read_file: { file_path: path } } })),
    ...["both.txt", "gone.txt", "secret.txt"].map((path) => ({ tools: write(path) })),
    { tools: { delete_file: { file_path: "staged.txt" } } },
    "Done.",
  );
  await send("Change all", "local-agent");
  const changed = readState();
  // Makes sure that the answer has changed the state at all. If it had not, the comparisons after
  // the undo would hold without proving anything.
  expect(changed).not.toEqual(before);

  await undo();
  expect(readState()).toEqual(before);
  await redo();
  expect(readState()).toEqual(changed);
  await undo();
  expect(readState()).toEqual(before);
});

// After the answer both files were committed again with another change, the "E". The undo has to
// take the import out of the committed text, too, and commit that, since new.js, which it belongs
// to, is gone from the version. The user's uncommitted "draft" must not slip into this commit.
test("an undo commits what it changes in files that were committed again since, but no draft", async () => {
  const lines = "a\nb\nc\nd\ne\n";
  const { app, read, status, undo, redo, send } = await setUp({ "main.js": lines, "b.js": lines });
  const used = lines.replace("a", "import x");
  const writes = Object.entries({ "new.js": "new", "main.js": used, "b.js": used });
  model.reply(writes.map(([path, text]) => formatResponseTag("write", { path }, text)).join("\n"));
  await send("Split it", "build");
  const committed = { "main.js": used.replace("e", "E"), "b.js": used.replace("e", "E") };
  commit(app, committed);
  app.write({ "b.js": committed["b.js"].replace("c", "draft") });
  await undo();
  expect([read("new.js"), read("main.js")]).toEqual([null, lines.replace("e", "E")]);
  // b.js has lost the import and kept "E" and "draft". The status shows it as changed, so the
  // draft is still uncommitted.
  expect([read("b.js"), status()]).toEqual([
    lines.replace("e", "E").replace("c", "draft"),
    "M b.js",
  ]);
  await redo();
  expect([read("new.js"), read("main.js")]).toEqual(["new\n", committed["main.js"]]);
  expect(status()).toBe("M b.js");
});

// The answer's version had taken the user's drafts along, and the undo made them drafts again.
// Until the redo he deletes some, empties one, ignores a folder and puts a file in place of
// another. Only kept.txt is still the same draft, so it alone may be committed again beside
// page.ts.
test("a redo commits none of the user's drafts that he has thrown away or ignored since the undo", async () => {
  const { app, status, undo, redo, buildWrites } = await setUp({
    "page.ts": "one\n",
    "mine.txt": "",
  });
  const drafts = { "mine.txt": "draft\n", "kept.txt": "kept\n", "secret.txt": "secret\n" };
  app.write({ ...drafts, "keys/a.txt": "key\n", "notes/a.txt": "a\n" });
  await buildWrites("page.ts", "built\n");
  await undo();
  for (const path of ["secret.txt", "notes"]) rmSync(join(app.folder, path), { recursive: true });
  app.write({ "mine.txt": "", ".gitignore": "keys/\n", notes: "One file now\n" });
  await redo();
  // The new rules and the file notes were not part of the answer's version. They stay untracked,
  // and nothing is reported as deleted.
  expect(status()).toBe("?? .gitignore\n?? notes");
  expect(app.git("show", "--name-only", "--format=")).toBe("kept.txt\npage.ts");
});

// A path can't be a file and a folder at once, in git's index as on the disk. The drafts swap both
// kinds, so the former entry has to go before the new one can be added, or the redo could not
// commit them.
test("a redo commits drafts that have put a file in the place of a folder, or the reverse", async () => {
  const files = { "page.ts": "one\n", "notes/a.txt": "a\n", lists: "b\n" };
  const { app, status, undo, redo, buildWrites } = await setUp(files);
  for (const path of ["notes", "lists"]) rmSync(join(app.folder, path), { recursive: true });
  app.write({ notes: "One file now\n", "lists/b.txt": "b\n" });
  await buildWrites("page.ts", "built\n");
  await undo();
  expect(status()).not.toBe("");
  await redo();
  expect([status(), app.git("ls-files")]).toEqual(["", "lists/b.txt\nnotes\npage.ts"]);
});

// Here the answer itself makes the exchange, in both directions. The tags delete before they
// write, because the new path needs the place of the old one, and undo and redo have to keep to
// such an order as well.
test("an answer exchanges a file and a folder, also when it is undone and redone", async () => {
  const { app, status, undo, redo, send } = await setUp({ "notes/a.txt": "a\n", lists: "b\n" });
  const files = () => app.git("ls-files");
  const remove = (path: string) => formatResponseTag("delete", { path }, "");
  const write = (path: string) => formatResponseTag("write", { path }, "new\n");
  const tags = [remove("notes/a.txt"), write("notes"), remove("lists"), write("lists/b.txt")];
  model.reply(tags.join("\n"));
  await send("Exchange", "build");
  expect([status(), files()]).toEqual(["", "lists/b.txt\nnotes"]);
  await undo();
  expect([status(), files()]).toEqual(["", "lists\nnotes/a.txt"]);
  await redo();
  expect([status(), files()]).toEqual(["", "lists/b.txt\nnotes"]);
});

// Two tags of one answer work on b.txt: the copy replaces "old" by "new", and the edit makes
// "edited" of it. The undo must reach back behind the first of them, not to the text that the edit
// had found.
test("an undo brings back what an answer has replaced by a copy that it edits", async () => {
  const { app, undo, send } = await setUp({ "a.txt": "new\n", "b.txt": "old\n" });
  const edit = "<<<<<<< SEARCH\nnew\n=======\nedited\n>>>>>>> REPLACE";
  model.reply(
    formatResponseTag("copy", { from: "a.txt", to: "b.txt" }, "") +
      formatResponseTag("search-replace", { path: "b.txt" }, edit),
  );
  await send("Copy", "build");
  expect(app.git("show", "HEAD:b.txt")).toBe("edited");
  await undo();
  expect(app.git("show", "HEAD:b.txt")).toBe("old");
});

// Shows its faults on a disk that ignores case, as on macOS and Windows.
test("a file has one name in all versions after only its case has changed", async () => {
  const { app, status, undo, redo, send, buildWrites } = await setUp({ "page.txt": "one\n" });
  // Looks at the name in three places: on the disk, in the last version and in git's comparison of
  // the two. On a disk that ignores case the file can be opened by either name, so a mere read
  // would not show a wrong one.
  const names = () => [
    readdirSync(app.folder)
      .filter((name) => name !== ".git")
      .toSorted(),
    app.git("ls-tree", "-r", "--name-only", "HEAD").split("\n"),
    status(),
  ];
  const former = [["page.txt"], ["page.txt"], ""];
  const renamed = [["Page.txt"], ["Page.txt"], ""];
  const change = { from: "page.txt", to: "Page.txt" };
  model.reply(formatResponseTag("rename", change, ""));
  await send("Rename", "build");
  expect(names()).toEqual(renamed);
  await undo();
  expect(names()).toEqual(former);
  await redo();
  expect(names()).toEqual(renamed);
  await undo();

  writeSettings({ agentToolConsents: { execute_command: "always" } });
  // Goes through a third name, because a direct rename to the same name in another case can be
  // refused where the disk takes both for one file.
  const move = { command: "sh", args: ["-c", "mv page.txt moved && mv moved Page.txt"] };
  for (const [tool, input] of Object.entries({ rename_file: change, execute_command: move })) {
    model.reply({ tools: { [tool]: input } }, "Done.");
    await send("Rename", "local-agent");
    // The agent does not commit, so the new name is seen as an untracked file. Both ways of
    // renaming, by tool and by command, must then be undone to the one former name.
    expect(status()).toContain("?? Page.txt");
    await undo();
    expect(names()).toEqual(former);
  }
  // The redo leaves the rename uncommitted, and the build answer commits it. The version must then
  // hold Page.txt alone and not both spellings.
  await redo();
  await buildWrites("new.txt", "new");
  expect(names()).toEqual([["Page.txt", "new.txt"], ["Page.txt", "new.txt"], ""]);
});

// The file leaves the app for a folder elsewhere and comes back within that folder under another
// path. The undo has to see that former/page.txt is the file it restores as page.txt, while
// photo.txt was not in the app before and would be lost if the whole folder were removed.
test("an undo leaves no second copy of what an answer has put aside, and a photo from there", async () => {
  const { app, send, read, undo } = await setUp({ "page.txt": "one" });
  const aside = mkdtempSync(join(tmpdir(), "morvint-aside-"));
  writeFileSync(join(aside, "photo.txt"), "photo");
  writeSettings({ agentToolConsents: { execute_command: "always" } });
  const move = (from: string, to: string) => ({
    tools: { execute_command: { command: "mv", args: [from, to] } },
  });
  // The first move puts the page into the folder outside, and the second brings that folder into
  // the app as "former", so it need not be cleared away after the test.
  model.reply(move("page.txt", aside), move(aside, "former"), "Done.");
  await send("Start anew", "local-agent");
  expect([read("page.txt"), read("former/page.txt")]).toEqual([null, "one"]);
  await undo();
  expect([read("page.txt"), readdirSync(join(app.folder, "former"))]).toEqual([
    "one",
    ["photo.txt"],
  ]);
});

// A file that is saved again at each attempt can't be replaced without losing a save. The redo has
// to give up on it after all and say so, and must remember that the change is still due.
test("what a redo leaves to a program that saves a file all the time comes with a later one", async () => {
  const lines = "a\nb\nc\nd\ne\n";
  const { app, read, undo, redo, agentWrites } = await setUp({ "list.txt": lines });
  await agentWrites("list.txt", lines.replace("a", "A"));
  await undo();
  let count = 0;
  // The counter makes each save differ from the one before, so it can be noticed by content. The
  // timer fires between the asynchronous steps of the redo, which runs in the same process.
  const save = () => app.write({ "list.txt": lines.replace("e", `e${count++}`) });
  save();
  const program = setInterval(save, 1);
  onTestFinished(() => clearInterval(program));
  const { message } = await redo();
  clearInterval(program);
  expect(message).toContain("list.txt (saved by another program meanwhile, or another user's)");
  // With the program stopped, another undo and redo bring the answer's "A" in and keep the last
  // saved line, so the change was merely put off.
  await undo();
  await redo();
  expect(read("list.txt")).toMatch(/^A\nb\nc\nd\ne\d+\n$/);
});

// The undo leaves log.txt to the program that keeps writing it, even with permission to overwrite.
// The redo must then not treat the file as the answer's former state and replace the program's
// last save by "a".
test("a redo takes back nothing that another program has saved during the undo", async () => {
  const { app, chat, read, undo, redo, agentWrites } = await setUp();
  await agentWrites("log.txt", "a\n");
  let count = 0;
  const save = () => app.write({ "log.txt": `${count++}` });
  save();
  const program = setInterval(save, 1);
  onTestFinished(() => clearInterval(program));
  const { message } = await undo({ overwrite: true });
  clearInterval(program);
  expect(message).toBe(
    "These files stay as they are: log.txt (saved by another program meanwhile, or another user's)",
  );
  const last = read("log.txt");
  await redo();
  expect([read("log.txt"), (await chat.texts()).length]).toEqual([last, 2]);
});

// The moment before the second prompt was not a commit: a.txt and mine.txt were uncommitted. The
// restore has to rebuild it from what was noted at that prompt, and commit it, while the app's
// ignored entries stay as they are now.
test("a chat continues from a message with the uncommitted code of that moment", async () => {
  const { app, chat, read, status, preview, agentWrites } = await setUp();
  // Git holds the files in another form than the disk.
  commit(app, { ".gitattributes": "*.txt text eol=crlf", ".gitignore": ".data/\n" });
  await agentWrites("a.txt", "a");
  const answerA = app.git("rev-parse", "HEAD");
  // The file ends its line with two characters on the disk and with one in git. A text that came
  // back through git's form without conversion would fail the comparison below.
  app.write({ "mine.txt": "mine\r\n", ".data/orders.json": "[1]" });
  await agentWrites("b.txt", "b");
  app.write({ "mine.txt": "later", ".data/orders.json": "[1, 2]" });
  const { messages } = await chat.load();
  const place = { chatId: chat.id, messageId: messages[2]!.id, restoreCodebase: true };
  const restore = () => preview.run({ type: "RESTORE_TO_MESSAGE", ...place });
  const { createdChatId, message } = await restore();
  // "[1, 2]" still has the entry of that moment, so nothing is reported as missing, and the
  // entries are not set back to "[1]".
  expect(message).not.toContain("are missing");
  expect(["a.txt", "b.txt", "mine.txt"].map(read)).toEqual(["a", null, "mine\r\n"]);
  expect([read(".data/orders.json"), app.git("ls-files", ".data")]).toEqual(["[1, 2]", ""]);
  expect(status()).toBe("");
  expect(createdChatId).toEqual(expect.any(Number));
  // The commit before the restored one holds b.txt, which had not been committed until then. So
  // the state that was left is itself a version, and can be found again.
  expect(app.git("show", "HEAD^:b.txt")).toBe("b");
  expect(app.git("log", "-1", "--format=%s")).toBe(
    `Reverted all changes back to before the prompt "Agent: b.txt", after version ${answerA}`,
  );

  // Now the entry of that moment is gone, so a second restore of the same place has to point it
  // out.
  app.write({ ".data/orders.json": "[]" });
  expect((await restore()).message).toContain("are missing in .data/orders.json");
});

// The restore does not bring entries back by itself but names the button that starts the way to
// them. Which one depends on the chat: where the restore has taken the later answer out, it must
// first be redone, and where the answer is still there, it can be undone at once.
test("the restore of a version tells how entries that an app's server has lost since come back", async () => {
  const { app, read, preview, undo, redo, buildWrites } = await setUp({ ".gitignore": ".data/\n" });
  await buildWrites("a.txt", "a");
  const versionId = app.git("rev-parse", "HEAD");
  app.write({ ".data/orders.json": "[1]" });
  await buildWrites("b.txt", "b");
  app.write({ ".data/orders.json": "[]" });
  const { message } = await preview.run({ type: "RESTORE", versionId });
  expect(message).toContain('are missing in .data/orders.json. "Redo"');
  // The redo puts the answer back into the chat, and the undo with permission to overwrite then
  // restores the entries from the time of that answer.
  await redo();
  await undo({ overwrite: true });
  expect(read(".data/orders.json")).toBe("[1]");

  // No answer has made this one, so none leaves the chat.
  const own = commit(app, { "own.txt": "" });
  // This answer comes after a version that the user made himself. The restore leaves the answer in
  // the chat, so the message names the undo, and one step is enough.
  await buildWrites("b.txt", "b");
  app.write({ ".data/orders.json": "[]" });
  const restored = await preview.run({ type: "RESTORE", versionId: own });
  expect(restored.message).toContain('are missing in .data/orders.json. "Undo"');
  await undo({ overwrite: true });
  expect(read(".data/orders.json")).toBe("[1]");
});

// Three turns make three files, and the chat is forked twice. The second fork is made from the
// first, which does not contain the turn for "c". That file still has to go, as it was made after
// the moment that is restored.
test("a forked chat knows which turns of the first one came later", async () => {
  const { app, chat, read, preview, agentWrites } = await setUp();
  for (const [hour, name] of ["a", "b", "c"].entries()) {
    // Gives each turn an hour of its own, far in the past. The condition on the time picks the
    // rows that still have the present time, which are those of the turn just made, since the
    // earlier ones have been moved already.
    await agentWrites(`${name}.txt`, name);
    // The times of messages are whole seconds.
    db.update(messageRows)
      .set({ createdAt: new Date(2000, 1, 1, hour) })
      .where(and(eq(messageRows.chatId, chat.id), gt(messageRows.createdAt, new Date(2001, 1))))
      .run();
  }
  // Opens the chat anew to get its own message ids: a fork's messages are rows of their own, so
  // those of the first chat would not fit.
  const restore = async (chatId: number, index: number, restoreCodebase: boolean) => {
    const shown = (await (await TestChat.open(host.window, chatId)).load()).messages;
    const place = { chatId, messageId: shown[index]!.id, restoreCodebase };
    return (await preview.run({ type: "RESTORE_TO_MESSAGE", ...place })).createdChatId!;
  };
  // The inner call forks before the third prompt and leaves the files. The outer one forks that
  // chat before its second prompt and restores the code, so only a.txt may be left.
  await restore(await restore(chat.id, 4, false), 2, true);
  expect(["a.txt", "b.txt", "c.txt"].map(read)).toEqual(["a", null, null]);
  expect(app.git("status", "--short")).toBe("");
});

// Between two answers someone commits merged.txt alone, while a.txt of the first answer stays
// uncommitted. The moment of the third prompt is therefore a commit and something beside it, and
// both have to be rebuilt.
test("code that a merge has left uncommitted belongs to a later moment, too", async () => {
  const { app, chat, read, preview, agentWrites } = await setUp();
  await agentWrites("old.txt", "old");
  // old.txt is committed and then removed by a second commit, so it exists in the history and in
  // an early answer. It must not come back with the restored moment.
  commit(app, {});
  rmSync(join(app.folder, "old.txt"));
  commit(app, {});
  await agentWrites("a.txt", "a");
  app.write({ "merged.txt": "m" });
  app.git("add", "merged.txt");
  app.git("commit", "-qm", "Merged");
  await agentWrites("b.txt", "b");
  const { messages } = await chat.load();
  await preview.run({
    type: "RESTORE_TO_MESSAGE",
    chatId: chat.id,
    messageId: messages[4]!.id,
    restoreCodebase: true,
  });
  expect(["old.txt", "a.txt", "merged.txt", "b.txt"].map(read)).toEqual([null, "a", "m", null]);
});

// A build answer's version takes along what lies uncommitted in the folder, here the user's file
// and the agent's new.txt. With the request id the list is narrowed to what that answer itself has
// done.
test("what others have changed in the version of an answer can be left out", async () => {
  const { app, chat, agentWrites, buildWrites } = await setUp();
  app.write({ "mine.txt": "mine" });
  await agentWrites("new.txt", "one\n");
  await buildWrites("new.txt", "one\ntwo\n");
  const { commitHash, requestId } = (await chat.load()).messages.at(-1)!;
  const version = { appId: app.id, versionId: commitHash! };
  const changesOf = (request: typeof version & { requestId?: string | null }) =>
    host.window.request(versionContracts.getVersionChanges, request);
  expect((await changesOf(version)).map(({ path }) => path)).toEqual(["mine.txt", "new.txt"]);
  // The change is reported as modified from "one", although the commit before has no new.txt. So
  // the comparison starts from the uncommitted text that the answer had found, not from the last
  // version.
  expect(await changesOf({ ...version, requestId })).toEqual([
    { path: "new.txt", type: "modified", oldContent: "one\n", newContent: "one\ntwo\n" },
  ]);
});

test.each([
  ["a module is told to the pages", "src/page.js", { fileChanges: 1 }],
  [
    "what the app's server reads loads the pages anew",
    "data/books.json",
    { previewReloadEpoch: 1 },
  ],
])("an undo that changes %s", async (_, path, change) => {
  const app = addRunnableApp(host);
  await app.start();
  await expect.poll(app.phase).toBe("ready");
  const chat = await TestChat.open(host.window, host.addChat(app.id));
  // Adds the two counters, so the wait below works for both rows of the table without knowing
  // which of them will move.
  const countNews = async () => {
    const { fileChanges, previewReloadEpoch } = await app.snapshot();
    return fileChanges + previewReloadEpoch;
  };
  const earlier = await countNews();
  model.reply({ tools: { write_file: { file_path: path, content: "[]" } } }, "Done.");
  await chat.send("Write", { requestedChatMode: "local-agent" });
  // The pages hear of a turn after its end.
  await expect.poll(countNews).toBe(earlier + 1);
  const messageId = (await chat.load()).messages.at(-1)!.id;
  // Taken after the news of the turn has arrived. A count taken earlier could include the answer's
  // own news and make the undo look as if it had told the pages something.
  const { fileChanges, previewReloadEpoch } = await app.snapshot();
  const preview = await openPreview(host.window, app.id);
  await preview.run({ type: "UNDO", chatId: chat.id, messageId, overwrite: false });
  const after = await app.snapshot();
  // The differences must match in both counters: the expected one goes up by one and the other
  // stays at 0, so a module change that also reloads the pages would fail.
  expect({
    fileChanges: after.fileChanges - fileChanges,
    previewReloadEpoch: after.previewReloadEpoch - previewReloadEpoch,
  }).toEqual({ fileChanges: 0, previewReloadEpoch: 0, ...change });
});
