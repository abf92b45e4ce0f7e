import { expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { apps, db } from "#host/core/database/index.ts";
import { startChatTestHost } from "./test-host.ts";

const { window, services, calls, firstPromptCleanups } = startChatTestHost();
const { createChat, createChatInDefaultProject } = chatContracts;

const addApp = (type: "app" | "chat" = "app") =>
  db.insert(apps).values({ name: "Shop", path: "shop", type }).returning().get().id;
const allChats = () => db.query.chats.findMany().sync();

test.each([
  ["app", undefined, { chatMode: null, initialCommitHash: "commit of Shop" }],
  ["app", "plan", { chatMode: "plan", initialCommitHash: "commit of Shop" }],
  ["chat", undefined, { chatMode: "local-agent", initialCommitHash: null }],
  ["chat", "ask", { chatMode: "ask", initialCommitHash: null }],
] as const)("a chat of type %s, asked for in mode %s", async (type, initialChatMode, stored) => {
  const appId = addApp(type);
  const input = initialChatMode ? { appId, initialChatMode } : appId;
  const id = await window.request(createChat, input);
  expect(allChats()).toMatchObject([{ id, appId, title: null, ...stored }]);
  expect(calls).toEqual(["create-chat"]);
});

test("a chat begins without a commit when the repository can't tell one", async () => {
  const { currentCommit } = services;
  services.currentCommit = async () => Promise.reject(new Error("no repository"));
  await window.request(createChat, addApp());
  services.currentCommit = currentCommit;
  expect(allChats()).toMatchObject([{ initialCommitHash: null }]);
});

test("a chat of the default project knows its project", async () => {
  const created = await window.request(createChatInDefaultProject, undefined);
  expect(allChats()).toMatchObject([
    { id: created.chatId, appId: created.appId, chatMode: "local-agent" },
  ]);
});

test("the chat of a first prompt goes when the prompt is called off", async () => {
  const appId = addApp();
  const id = await window.request(createChat, { appId, firstPromptCreationOperationId: "a" });
  expect(calls).toEqual(["track a", "create-chat"]);
  await firstPromptCleanups.get("a")?.();
  expect(allChats()).toEqual([]);
  expect(window.received("window:entity-disposed")).toMatchObject([{ entity: { id } }]);
});

test("a chat can't be created in an app that is gone", async () => {
  const failed = window.request(createChat, { appId: 7, firstPromptCreationOperationId: "b" });
  await expect(failed).rejects.toMatchObject({ message: "App not found", kind: "not_found" });
  expect(calls).toEqual(["track b", "create-chat", "commit b"]);
});
