/*
 * Tests the requests that read chats: one chat with its messages, the end of a long chat, the list
 * of chats, and the metadata of one. They share a small set of rows with odd values in it, such as
 * unknown modes, null titles and references to apps that do not exist. Some answers are also
 * parsed with the output schema of their contract, which must leave them unchanged.
 */
import { beforeEach, expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { db } from "#host/core/database/index.ts";
import { startChatTestHost } from "./test-support/test-host.ts";

const { window } = startChatTestHost();
const { getChat, getChatEnd, getChats, getChatMetadata } = chatContracts;

// Of the references of chat 1, app 9 does not exist, app 3 is of type chat, and "1" is a string
// and no number. What remains is 2 and then 1, in the stored order. Messages 1 and 3 have the same
// time, so their ids decide.
beforeEach(() => {
  db.$client.exec(`
    INSERT INTO apps (id, name, path, type)
      VALUES (1, 'Shop', 'shop', 'app'), (2, 'Blog', 'blog', 'app'), (3, 'Talk', '', 'chat');
    INSERT INTO chats (id, app_id, title, created_at, chat_mode, referenced_app_ids, is_favorite)
      VALUES (1, 1, 'Cart', 100, 'agent', '[2, 9, 3, "1", 1]', 1), (2, 3, NULL, 200, 'wild', NULL, 0),
        (3, 1, NULL, 200, 'plan', NULL, 0);
    INSERT INTO messages (id, chat_id, role, content, created_at, max_tokens_used, input_tokens_used)
      VALUES (1, 1, 'assistant', 'Second', 20, 50, 40), (2, 1, 'user', 'First', 10, NULL, NULL),
        (3, 1, 'assistant', 'Third', 20, NULL, NULL);
  `);
});

test("a chat comes with its messages in order and the apps that it refers to", async () => {
  const chat = await window.request(getChat, 1);
  expect(getChat.output.parse(chat)).toEqual(chat);
  expect(chat).toMatchObject({
    appId: 1,
    appType: "app",
    title: "Cart",
    chatMode: "build",
    referencedApps: [
      { id: 2, name: "Blog" },
      { id: 1, name: "Shop" },
    ],
    messages: [
      { content: "First", totalTokens: null },
      { content: "Second", totalTokens: 50, inputTokens: 40, createdAt: new Date(20_000) },
      { content: "Third" },
    ],
  });
  // The stored mode "wild" is unknown and becomes null, and a null title becomes an empty text.
  expect(await window.request(getChat, 2)).toMatchObject({
    appType: "chat",
    title: "",
    chatMode: null,
    referencedApps: [],
  });
});

// These numbers fit a page of 25 messages. Of 51, the last 25 + 1 are shown, which begin at 26; of
// 110, the last 25 + 10, which begin at 76. With 50, two full pages are the whole chat.
test.each([
  [50, 1, true],
  [51, 26, false],
  [110, 76, false],
])("of %i messages, a chat opens with those from the %i. on", async (count, first, isWhole) => {
  const add = db.$client.prepare(
    "INSERT INTO messages (chat_id, role, content, created_at) VALUES (3, 'user', ?, ?)",
  );
  // The order is that of the times.
  for (let number = count; number > 0; number--) add.run(String(number), number);
  const end = await window.request(getChatEnd, 3);
  expect(end).toMatchObject({ chat: { title: "" }, isWhole });
  const shown = end.chat.messages.map(({ content }) => Number(content));
  expect(shown).toEqual(Array.from({ length: count - first + 1 }, (_, index) => first + index));
});

test("chats are listed newest first, of one app or of all", async () => {
  const all = await window.request(getChats, undefined);
  expect(getChats.output.parse(all)).toEqual(all);
  // Chats 2 and 3 were created at the same time, so the higher id comes first.
  expect(all.map(({ id, chatMode }) => [id, chatMode])).toEqual([
    [3, "plan"],
    [2, null],
    [1, "build"],
  ]);
  expect((await window.request(getChats, 1)).map(({ id }) => id)).toEqual([3, 1]);
});

test("metadata of one chat", async () => {
  expect(await window.request(getChatMetadata, 1)).toEqual({
    id: 1,
    appId: 1,
    title: "Cart",
    createdAt: new Date(100_000),
    chatMode: "build",
    isFavorite: true,
  });
});

test.each([getChat, getChatMetadata])(
  "$channel fails for a chat that is gone",
  async (contract) => {
    const failed = window.request(contract, 9);
    await expect(failed).rejects.toMatchObject({ message: "Chat not found", kind: "not_found" });
  },
);
