import { beforeEach, expect, test } from "vitest";
import { chatContracts, secretFieldPrefix } from "#bridge/contracts/chat.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { db, drafts } from "#host/core/database/index.ts";
import { setWindowInfrastructure } from "#host/core/windows/window-infrastructure.ts";
import { forgetStoredPrompt } from "../records/drafts.ts";
import { startChatTestHost } from "./test-support/test-host.ts";

const { window } = startChatTestHost();
const { getDrafts, saveDraft } = chatContracts;

// There is no chat 99 here, and the first test counts on that.
beforeEach(() => {
  db.$client.exec(`
    INSERT INTO apps (id, name, path) VALUES (1, 'Shop', 'shop');
    INSERT INTO chats (id, app_id) VALUES (1, 1), (2, 1);
  `);
});

test("a window gets its drafts back, and those of a window that was closed", async () => {
  const other = new TestWindow();
  const otherSession = windowRegistry.ensureRegistered(other);
  await window.request(saveDraft, { chatId: null, text: "A shop" });
  await window.request(saveDraft, { chatId: 1, text: "Half" });
  await window.request(saveDraft, { chatId: 1, text: "Half a thought" });
  await window.request(saveDraft, { chatId: 99, text: "To a deleted chat" });
  await other.request(saveDraft, { chatId: 2, text: "Elsewhere" });
  // The second text for chat 1 replaces the first, and the draft for the missing chat 99 is
  // dropped.
  const own = [
    { chatId: null, text: "A shop" },
    { chatId: 1, text: "Half a thought" },
  ];

  // While the other session can be restored, its draft is kept for it and does not show up here.
  const open = { restorableWindowSessionIds: () => [otherSession] };
  setWindowInfrastructure(open as unknown as Parameters<typeof setWindowInfrastructure>[0]);
  expect(await window.request(getDrafts, undefined)).toEqual(own);
  // The handler asks this same object again, so from now on the other window counts as closed and
  // its draft is handed over.
  open.restorableWindowSessionIds = () => [];
  expect(await window.request(getDrafts, undefined)).toEqual([
    ...own,
    { chatId: 2, text: "Elsewhere" },
  ]);

  // A field with the secret prefix must come back readable, but its text must not stand in the
  // table as it was written.
  const begun = { chatId: null, field: `${secretFieldPrefix}key`, text: '"sk-1"' };
  await window.request(saveDraft, begun);
  expect(
    db
      .select()
      .from(drafts)
      .all()
      .map(({ text }) => text),
  ).not.toContain(begun.text);
  expect(await window.request(getDrafts, undefined)).toContainEqual(begun);
  await window.request(saveDraft, { ...begun, text: "" });

  // A stored draft goes when its text equals the prompt. "Else" is not "Elsewhere", so chat 2
  // keeps its draft, while that of chat 1 is removed.
  forgetStoredPrompt({ chatId: 2, intentId: "a", prompt: "Else" });
  forgetStoredPrompt({ chatId: 1, intentId: "b", prompt: "Half a thought" });
  await window.request(saveDraft, { chatId: null, text: "" });
  expect(await window.request(getDrafts, undefined)).toEqual([{ chatId: 2, text: "Elsewhere" }]);
});

test("the same form, begun in two windows, loses neither text", async () => {
  const other = new TestWindow();
  windowRegistry.ensureRegistered(other);
  const closed = { restorableWindowSessionIds: () => [] };
  setWindowInfrastructure(closed as unknown as Parameters<typeof setWindowInfrastructure>[0]);
  // Both drafts have the same chat and field and differ just in session and text.
  const [own, others] = ['"Mine"', '"Theirs"'].map((text) => ({
    chatId: null,
    field: "skill",
    text,
  }));
  await window.request(saveDraft, own!);
  await other.request(saveDraft, others!);
  expect(await window.request(getDrafts, undefined)).toEqual([own]);
  // An empty text removes the window's own draft, and the one from the closed window, hidden until
  // then, comes forward.
  await window.request(saveDraft, { ...own!, text: "" });
  expect(await window.request(getDrafts, undefined)).toEqual([others]);
});

test("a queued prompt that was being edited when the application was killed comes back once", async () => {
  const prompt = { chatId: 1, text: "Go on" };
  await window.request(saveDraft, prompt);
  // Three rows now hold the same text: the window's own and one for each queue session. Two come
  // back, so the own copy does not add a third.
  const killed = ["queue-killed-1", "queue-killed-2"];
  db.insert(drafts)
    .values(killed.map((windowSessionId) => ({ ...prompt, windowSessionId })))
    .run();
  // Both were queued.
  expect(await window.request(getDrafts, undefined)).toEqual([prompt, prompt]);
});
