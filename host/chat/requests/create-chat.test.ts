/*
 * Tests the creation of chats through the same requests that a window sends, and checks the stored
 * rows. The cases cover the starting mode and commit for each type of app, the default project, a
 * first prompt that is called off, and an app that does not exist.
 */
import { expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { firstPromptCreations } from "#host/apps/first-prompt-creations.ts";
import { db } from "#host/core/database/index.ts";
import { startChatTestHost } from "./test-support/test-host.ts";

const { window, projects } = startChatTestHost();
const { createChat, createChatInDefaultProject } = chatContracts;

const allChats = () => db.query.chats.findMany().sync();

// Each row gives the app's type, the requested mode and what must be stored. Every project here
// has a repository, so the null commit in the "chat" rows comes from the type and not from missing
// Git.
test.each([
  [
    "app",
    undefined,
    { chatMode: null, initialCommitHash: expect.stringMatching(/^[0-9a-f]{40}$/) },
  ],
  ["app", "plan", { chatMode: "plan", initialCommitHash: expect.stringMatching(/^[0-9a-f]{40}$/) }],
  ["chat", undefined, { chatMode: "local-agent", initialCommitHash: null }],
  ["chat", "ask", { chatMode: "ask", initialCommitHash: null }],
] as const)("a chat of type %s, asked for in mode %s", async (type, initialChatMode, stored) => {
  const appId = projects.add("Shop", {}, { type, withGit: true }).id;
  // Covers both forms of the input: a bare app id when no mode is asked for, otherwise an object.
  const input = initialChatMode ? { appId, initialChatMode } : appId;
  const id = await window.request(createChat, input);
  // Matching against an array also checks its length, so exactly one chat must exist.
  expect(allChats()).toMatchObject([{ id, appId, title: null, ...stored }]);
});

test("a chat begins without a commit when the repository can't tell one", async () => {
  await window.request(createChat, projects.add("Shop").id);
  expect(allChats()).toMatchObject([{ initialCommitHash: null }]);
});

test("a chat of the default project knows its project", async () => {
  const created = await window.request(createChatInDefaultProject, undefined);
  expect(allChats()).toMatchObject([
    { id: created.chatId, appId: created.appId, chatMode: "local-agent" },
  ]);
});

test("the chat of a first prompt goes when the prompt is called off", async () => {
  const appId = projects.add("Shop").id;
  const id = await window.request(createChat, { appId, firstPromptCreationOperationId: "a" });
  // The chat already exists at this point, so cancelling has to run the cleanup that was handed
  // over on completion.
  await firstPromptCreations.cancel("a");
  expect(allChats()).toEqual([]);
  expect(window.received("window:entity-disposed")).toMatchObject([{ entity: { id } }]);
});

test("a chat can't be created in an app that is gone", async () => {
  // No project was added, so id 7 is unknown. The operation id leads through the branch that
  // closes the operation and passes the error on.
  const failed = window.request(createChat, { appId: 7, firstPromptCreationOperationId: "b" });
  await expect(failed).rejects.toMatchObject({ message: "App not found", kind: "not_found" });
});
