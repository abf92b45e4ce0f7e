/*
 * Plays two runs of the window against a fake host: what the first store gives to `keepDrafts`
 * reaches the host as drafts, and `showDrafts` puts those into a second, empty store. Chat
 * comments, a field without a chat and a visual edit take this same path. The second test lets the
 * host fail once and waits for the draft to be sent again.
 */
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import { chatContracts, type Draft } from "#bridge/contracts/chat.ts";
import { begunByChatAtom, begunFieldAtom } from "#ui/base/state/begun.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { pendingVisualEditsAtom, recordVisualEditAtom } from "#ui/shared/preview/state.ts";
import { keepDrafts, showDrafts } from "./keep-drafts.ts";

const commentsAtom = begunByChatAtom<string[]>("comments");
const keyAtom = begunFieldAtom<{ value: string }>("key");

test("what was begun in any field is there again in the next run, until it is saved", () => {
  const host = new TestHost();
  const kept: Draft[] = [];
  host.answer(chatContracts.saveDraft, (draft) => void kept.push(draft));
  const store = createStore();
  // Set before `keepDrafts` reads its starting point, so this value counts as known already and
  // only later changes are sent.
  store.set(keyAtom, { value: "earlier" });
  const end = keepDrafts(store);
  store.set(commentsAtom, new Map([[7, ["half a sen"]]]));
  store.set(keyAtom, { value: "sk-" });
  const edit = { componentId: "a", componentName: "h1", relativePath: "a.tsx", lineNumber: 1 };
  store.set(selectedAppIdAtom, 1);
  store.set(recordVisualEditAtom, { ...edit, textContent: "Hello" });
  // All changes were made without a wait, so the timer has not fired yet. Ending saves what is
  // outstanding at once.
  end();

  const next = createStore();
  showDrafts(next, kept);
  expect(next.get(commentsAtom)).toEqual(new Map([[7, ["half a sen"]]]));
  expect(next.get(keyAtom)).toEqual({ value: "sk-" });
  // The edit was recorded for app 1, and it comes into view only when that app is selected in the
  // new store.
  expect(next.get(pendingVisualEditsAtom).size).toBe(0);
  next.set(selectedAppIdAtom, 1);
  expect([...next.get(pendingVisualEditsAtom).values()]).toMatchObject([{ textContent: "Hello" }]);

  const endNext = keepDrafts(next);
  next.set(keyAtom, undefined);
  endNext();
  // A field that was emptied is sent with an empty text, which differs from the kept one.
  expect(kept.at(-1)).toEqual({ chatId: null, field: "key", text: "" });
});

test("what the host could not store is given to it again, though the user writes no more", async () => {
  const host = new TestHost();
  const answer = vi.fn<(draft: Draft) => void>().mockImplementationOnce(() => {
    throw new Error("The disk is full.");
  });
  host.answer(chatContracts.saveDraft, answer);
  const store = createStore();
  const end = keepDrafts(store);
  store.set(keyAtom, { value: "sk-" });
  // The second attempt comes after 250 ms plus 2,000 ms, so the poll needs more time than its
  // default.
  await expect.poll(() => answer.mock.settledResults.length, { timeout: 10_000 }).toBe(2);
  expect(answer.mock.calls[1]).toEqual(answer.mock.calls[0]);
  end();
  // Ending saves once more, but nothing differs from what the host took, so no third call follows.
  expect(answer).toHaveBeenCalledTimes(2);
});
