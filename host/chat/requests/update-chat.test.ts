/*
 * Checks how requests change a stored chat, and what they do when no chat has the id. Each test
 * begins with one app and one chat in plan mode, both with id 1.
 */
import { beforeEach, expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { db } from "#host/core/database/index.ts";
import { withChatTurnLock } from "../records/turn-lock.ts";
import { startChatTestHost } from "./test-support/test-host.ts";

const { window } = startChatTestHost();
const { updateChat, setChatFavorite } = chatContracts;

beforeEach(() => {
  db.$client.exec(`
    INSERT INTO apps (id, name, path) VALUES (1, 'Shop', 'shop');
    INSERT INTO chats (id, app_id, title, chat_mode) VALUES (1, 1, 'Cart', 'plan');
  `);
});
/**
 * Reads the row anew at each call; the table has one chat, so no condition is needed.
 */
const chat = () => db.query.chats.findFirst().sync();

test("only the given fields change", async () => {
  await window.request(updateChat, { chatId: 1 });
  expect(chat()).toMatchObject({ title: "Cart", chatMode: "plan" });
  await window.request(updateChat, { chatId: 1, title: "Basket" });
  expect(chat()).toMatchObject({ title: "Basket", chatMode: "plan" });
  // Unlike a field that is left out, null is a value and clears the mode.
  await window.request(updateChat, { chatId: 1, chatMode: null });
  expect(chat()).toMatchObject({ title: "Basket", chatMode: null });
  // An unknown chat is no error here: the request resolves and changes no row.
  await window.request(updateChat, { chatId: 9, title: "Nobody" });
});

test("a new model waits for a turn that is being accepted", async () => {
  const modelSelection = { name: "large", provider: "custom::a", effortLevel: "high" };
  let update: Promise<void> | undefined;
  await withChatTurnLock(1, async () => {
    // Must not be awaited inside the callback: the request waits for the lock that the callback
    // holds, and neither would end.
    update = window.request(updateChat, { chatId: 1, modelSelection });
    // Gives the request time to reach the lock before the check that nothing is written yet.
    await new Promise((resolve) => setTimeout(resolve, 5));
    expect(chat()?.modelSelection).toBeNull();
  });
  await update;
  expect(chat()?.modelSelection).toEqual(modelSelection);
});

test("a chat becomes a favourite", async () => {
  const request = (chatId: number) => window.request(setChatFavorite, { chatId, isFavorite: true });
  expect(await request(1)).toEqual({ isFavorite: true });
  expect(chat()?.isFavorite).toBe(true);
  await expect(request(9)).rejects.toMatchObject({ kind: "not_found" });
});
