/*
 * Tests the path of a proposal from the stored answer to the decision about it. Answers with
 * response tags are put into the database, and windows then ask for the proposal, approve it or
 * reject it. The checks look at what the user would be shown, at the files and commits of a test
 * app, and at a server that really runs. Several tests cover the bad moments: two approvals at
 * once, an approval that fails halfway, and a decision that comes after another.
 */
import { randomUUID } from "node:crypto";
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { proposalContracts } from "#bridge/contracts/proposal.ts";
import { addRunnableApp } from "#host/runner/test-support/test-run.ts";
import { smallServer } from "#host/runner/test-support/small-server.ts";
import { startTestHost } from "#testing/host.ts";
import { actionsSuggestedBy } from "../proposals/describe-answer.ts";
import { addAnswer, storedMessage, tag } from "../test-support/answers.ts";

const host = startTestHost();
const { window } = host;
const { getProposal, approveProposal, rejectProposal } = proposalContracts;

/**
 * A proposal that holds no actions is returned as it is, so that a failed comparison shows what
 * came instead.
 */
async function suggestions(chatId: number) {
  const proposal = (await window.request(getProposal, { chatId }))?.proposal;
  return proposal?.type === "action-proposal" ? proposal.actions.map(({ id }) => id) : proposal;
}

test("lists the changes of the latest answer until it is rejected", async () => {
  // The file pages.ts shares its beginning with the folder pages/ but does not lie in it, so
  // deleting the folder must not list it.
  const files = { "pages/a.ts": "", "pages/b.ts": "", "pages.ts": "" };
  const chatId = host.addChat(host.addApp(files).id);
  expect(await window.request(getProposal, { chatId })).toBeNull();
  // The order of the tags differs from that of the answer below: the written file is listed first,
  // then the deletions. The folder is listed by its files, and old.ts is listed although the app
  // does not have it.
  const answer = addAnswer(
    chatId,
    tag("delete", { path: "old.ts" }) +
      tag("delete", { path: "pages/" }) +
      tag("write", { path: "supabase/functions/pay/index.ts" }, "\n;".repeat(501)) +
      tag("add-dependency", { packages: "zod" }) +
      tag("command", { type: "restart" }),
  );
  expect(await window.request(getProposal, { chatId })).toMatchObject({
    ...answer,
    proposal: {
      title: "Proposed File Changes",
      packagesAdded: ["zod"],
      filesChanged: [
        { name: "index.ts", summary: "(no change summary found)", isServerFunction: true },
        { type: "delete", summary: "Delete file", isServerFunction: false },
        { type: "delete", name: "a.ts", path: "pages/a.ts" },
        { type: "delete", name: "b.ts", path: "pages/b.ts" },
      ],
    },
  });

  await window.request(rejectProposal, answer);
  // The same answer now gives actions: refactor-file for the very long file that it wrote, and
  // restart for its command tag.
  expect(await suggestions(chatId)).toEqual(["refactor-file", "restart", "keep-going"]);

  // A newer answer without a decision takes the place of the rejected one.
  addAnswer(chatId, tag("copy", { from: "attachments:logo.png", to: "public/logo.png" }));
  expect(await window.request(getProposal, { chatId })).toMatchObject({
    proposal: { filesChanged: [{ name: "logo.png", summary: "Copy of attachments:logo.png" }] },
  });
});

test("SQL waits for its decision however the chat goes on, and the oldest comes first", async () => {
  const chatId = host.addChat(host.addApp().id);
  const sql = (text: string) => tag("execute-sql", {}, text);
  const first = addAnswer(chatId, sql("CREATE TABLE a ()"));
  const second = addAnswer(chatId, sql("DROP TABLE a") + tag("delete", { path: "a.ts" }));
  // This is the newest answer, but it holds no SQL, so the two before it come first.
  const applied = addAnswer(chatId, "Hello");
  const shown = async () => (await window.request(getProposal, { chatId }))?.messageId;
  expect(await shown()).toBe(first.messageId);
  await window.request(rejectProposal, first);
  expect(await shown()).toBe(second.messageId);
  // The files of the proposal are out of date now.
  await window.request(approveProposal, applied);
  // The second answer also deletes a file, and a later answer has been approved since. It waits no
  // longer, and the choice falls back to the newest answer.
  expect(await shown()).toBe(applied.messageId);
});

test("suggests a new chat for many messages or a large codebase", async () => {
  const chatId = host.addChat(host.addApp().id);
  // Ten messages are still within the comfortable number; the limit is passed with the eleventh.
  for (let count = 0; count < 10; count++) addAnswer(chatId, "```js");
  expect(await suggestions(chatId)).toEqual(["write-code-properly", "keep-going"]);
  // Code in a fence is not complained about when the answer also edits a file with a tag.
  expect(actionsSuggestedBy(`\`\`\`js${tag("search-replace", { path: "a.js" }, "")}`)).toEqual([]);
  // A fence within the result of a tool is not code that the model wrote for the user, so
  // write-code-properly is gone, and the eleventh message brings the suggestion of a new chat.
  addAnswer(chatId, "<velkrin-studio-mcp-tool-result>```sh</velkrin-studio-mcp-tool-result>");
  expect(await suggestions(chatId)).toEqual(["summarize-in-new-chat", "keep-going"]);

  // This chat has a single message, so just the size can count. The limit is at most 80,000
  // tokens, and at four characters a token the file alone comes to 82,500.
  const large = host.addChat(host.addApp({ "large.ts": "x".repeat(330_000) }).id);
  addAnswer(large, "Done.");
  expect(await suggestions(large)).toContain("summarize-in-new-chat");
});

test("applies an answer once however often it is approved, and then refuses to reject it", async () => {
  const app = host.addApp({ "count.txt": "I" });
  const blocks = "<<<<<<< SEARCH\nI\n=======\nI+\n>>>>>>> REPLACE";
  const answer = addAnswer(
    host.addChat(app.id),
    tag("search-replace", { path: "count.txt" }, blocks) + tag("chat-summary", {}, "Counting"),
  );
  // Both requests start before either is awaited. The slower one must report success as well,
  // without applying the answer again.
  const approvals = [window, host.openWindow()].map((sender) =>
    sender.request(approveProposal, answer),
  );
  expect(await Promise.all(approvals)).toEqual([{ success: true }, { success: true }]);
  // One commit has been added, and its title comes from the chat summary of the answer.
  expect(app.git("log", "--format=%s")).toBe("Counting - wrote 1 file(s)\nFirst");

  await expect(window.request(rejectProposal, answer)).rejects.toThrow("already been applied");
  expect(storedMessage(answer)?.approvalState).toBe("approved");
});

test("a running app shows what is approved, also if its server follows no file", async () => {
  const app = addRunnableApp(host);
  await app.start();
  await expect.poll(app.phase).toBe("ready");
  // The epoch is noted before the approval, since just its growth shows that the preview was told
  // to reload.
  const { previewReloadEpoch } = await app.snapshot();
  const approve = (path: string, content: string) => {
    const answer = tag("write", { path }, content);
    const fields = { requestId: randomUUID() };
    return window.request(approveProposal, addAnswer(host.addChat(app.id), answer, fields));
  };
  expect(await approve("public/prices.html", "5")).toMatchObject({ success: true });
  const epoch = async () => (await app.snapshot()).previewReloadEpoch;
  await expect.poll(epoch).toBeGreaterThan(previewReloadEpoch);

  // This changes the server itself, so the new text appears once a new process answers. Until then
  // requests may fail, and catch turns the failure into text so that polling goes on.
  await approve("server.cjs", smallServer("Welcome"));
  await expect.poll(() => app.get().catch(String)).toContain("Welcome");
});

test("a rejection takes back what a failed approval has left in the files", async () => {
  const app = host.addApp({ "a.txt": "a", "b.txt": "b" });
  // Git refuses to change its index while this lock file exists, so the file is written but the
  // commit fails.
  app.write({ ".git/index.lock": "" });
  // The rejection finds the failed attempt by this request id.
  const answer = addAnswer(host.addChat(app.id), tag("write", { path: "a.txt" }, "new"), {
    requestId: randomUUID(),
  });
  expect(await window.request(approveProposal, answer)).toMatchObject({ success: false });
  expect(readFileSync(join(app.folder, "a.txt"), "utf8")).toBe("new");
  // Taking the files back needs Git to work again.
  rmSync(join(app.folder, ".git/index.lock"));
  // A change that the user makes after the failure must outlast the rejection.
  app.write({ "b.txt": "mine" });

  await window.request(rejectProposal, answer);
  // The file a.txt is as it was committed, and the user's change is the one thing left.
  expect(app.git("status", "--porcelain")).toBe("M b.txt");
});

test("says why an answer cannot be approved", async () => {
  const { id } = host.addApp();
  const unsafe = addAnswer(host.addChat(id), tag("delete", { path: "." }));
  // A refused tag is reported in the result, while the two cases below reject the request itself.
  expect(await window.request(approveProposal, unsafe)).toEqual({
    success: false,
    error: expect.stringContaining(`message ${unsafe.messageId}: Refusing to delete project root`),
  });
  // The message exists, but in another chat, and that counts as not found.
  await expect(
    window.request(approveProposal, { ...unsafe, chatId: host.addChat(id) }),
  ).rejects.toThrow("Assistant message not found");
  const asked = addAnswer(host.addChat(id, { chatMode: "ask" }), "Hello");
  await expect(window.request(approveProposal, asked)).rejects.toThrow("Ask mode is not supported");
});
