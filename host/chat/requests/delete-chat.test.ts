/*
 * Tests the requests that delete chats, empty them or drop one of their referenced apps. Each test
 * sends a request from a window and then reads the tables directly, so it checks what was stored
 * and not just the reply.
 */
import { beforeEach, expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { db } from "#host/core/database/index.ts";
import { isChatAvailable } from "../turns/holds.ts";
import { startChatTestHost } from "./test-support/test-host.ts";

const { window } = startChatTestHost();
const { clearAppChats, deleteChat, deleteMessages, removeChatReferencedApp } = chatContracts;

// Chats 1 and 2 belong to app 1, and chat 3 to app 2. Chat 3 and its message show that a deletion
// does not reach beyond its target.
beforeEach(() => {
  db.$client.exec(`
    INSERT INTO apps (id, name, path) VALUES (1, 'Shop', 'shop'), (2, 'Blog', 'blog');
    INSERT INTO chats (id, app_id, referenced_app_ids) VALUES (1, 1, '[1, 2]'), (2, 1, NULL), (3, 2, NULL);
    INSERT INTO messages (chat_id, role, content) VALUES (1, 'user', 'Hi'), (3, 'user', 'Hi');
  `);
});
/**
 * Returns the first column of each row as a flat list.
 */
const column = (sql: string) => db.$client.prepare(sql).pluck().all();

test("a chat is deleted with its messages, and every window is notified of it", async () => {
  await window.request(deleteChat, 1);
  expect(column("SELECT id FROM chats")).toEqual([2, 3]);
  expect(column("SELECT chat_id FROM messages")).toEqual([3]);
  const disposed = window.received("window:entity-disposed");
  expect(disposed).toMatchObject([{ entity: { kind: "chat", id: 1 } }]);

  // Deleting a chat that is gone succeeds quietly and sends no second notice.
  await window.request(deleteChat, 1);
  expect(window.received("window:entity-disposed")).toHaveLength(1);
});

test("a chat that can't be deleted stays, and is available again", async () => {
  // The trigger makes the database refuse the deletion, which forces a failure after the chat may
  // have been made unavailable.
  db.$client.exec(
    "CREATE TRIGGER stuck BEFORE DELETE ON chats BEGIN SELECT RAISE(ABORT, 'stuck'); END",
  );
  await expect(window.request(deleteChat, 1)).rejects.toThrow("stuck");
  // The hold must be released on failure too, or the chat would stay blocked although it still
  // exists.
  expect(isChatAvailable(1)).toBe(true);
  expect(column("SELECT id FROM chats")).toEqual([1, 2, 3]);
});

test("all chats of an app go, one after another", async () => {
  expect(await window.request(clearAppChats, 1)).toEqual({ deletedCount: 2 });
  expect(column("SELECT id FROM chats")).toEqual([3]);
});

test("an emptied chat has neither messages nor referenced apps", async () => {
  await window.request(deleteMessages, 1);
  expect(column("SELECT chat_id FROM messages")).toEqual([3]);
  // The list becomes an empty array, not NULL.
  expect(column("SELECT referenced_app_ids FROM chats WHERE id = 1")).toEqual(["[]"]);
});

test("a chat forgets one referenced app", async () => {
  await window.request(removeChatReferencedApp, { chatId: 1, appId: 1 });
  expect(column("SELECT referenced_app_ids FROM chats WHERE id = 1")).toEqual(["[2]"]);
  // Chat 9 does not exist. Unlike a repeated deletion, this request reports that as an error.
  const failed = window.request(removeChatReferencedApp, { chatId: 9, appId: 1 });
  await expect(failed).rejects.toMatchObject({ kind: "not_found" });
});
