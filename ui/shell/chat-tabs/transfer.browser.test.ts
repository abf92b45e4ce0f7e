/*
 * Tests both ends of a tab transfer in a real browser, with a fake host in place of the other
 * window. The first group drops a foreign tab on the strip and varies what the host answers and
 * whether a receipt exists. The second drags a tab out or emits the removal event, then looks at
 * strip, storage, receipt and requests. Errors are observed through console.error, collected in
 * one list that is emptied before each test.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import type { ChatTabTransferPayload } from "#bridge/shared/window-sessions.ts";
import { removeTransferredChatTabBus } from "#ui/base/services/shell-events.ts";
import { chatDraftInputsAtom } from "#ui/base/state/chats.ts";
import { previewModeAtom } from "#ui/base/state/panels.ts";
import {
  chatTabStorageKey,
  currentWindowSessionId,
  findOwnChatTab,
  hasTransferReceipt,
  writeTransferReceipt,
} from "#ui/base/chat-tabs/session-storage.ts";
import { holdDraft, writeDraftText } from "#ui/shared/drafts.ts";
import { host, openWindow } from "./test-support/test-strip.tsx";
import { chatTabTransferType } from "./transfer-data.ts";

const {
  acknowledgeChatTabTransfer,
  adoptChatTabTransfer,
  beginChatTabTransfer,
  confirmSourceChatTabRemoval,
  rejectChatTabTransfer,
} = windowInfrastructureContracts;

const transferId = "33333333-3333-4333-8333-333333333333";
/**
 * Chat 4 is "Photos", which is not among the tabs 1, 2 and 3 that openWindow opens by default. The
 * preview mode "code" differs from the "preview" of a fresh window, so the tests can tell whether
 * the presentation was applied.
 */
const payload: ChatTabTransferPayload = {
  tabInstanceId: "22222222-2222-4222-8222-222222222222",
  chatId: 4,
  appId: 1,
  presentation: {
    draftInput: "half a thought",
    scrollTop: 0,
    selectedFile: null,
    editorCursor: null,
    stagedDiffFile: null,
    previewHistory: [],
    previewHistoryPosition: 0,
    previewMode: "code",
    isPreviewOpen: true,
    isChatPanelHidden: false,
    terminalOpen: false,
    selectedComponents: [],
  },
};

const shown: string[] = [];
beforeEach(async () => {
  await page.viewport(1000, 400);
  localStorage.clear();
  // Emptied in place, as the host outlives the single test and host.take would otherwise find
  // older requests.
  host.requests.length = 0;
  shown.length = 0;
  // The spy records the messages and also keeps the expected errors out of the test output.
  vi.spyOn(console, "error").mockImplementation((error) => void shown.push(String(error)));
  host.answer(adoptChatTabTransfer, () => payload);
  // Acknowledging and rejecting are left out here: their answers decide how a transfer ends, so
  // the tests of the first group give their own.
  host.accept(
    beginChatTabTransfer,
    confirmSourceChatTabRemoval,
    windowInfrastructureContracts.setChatTabOwnership,
  );
});
afterEach(() => vi.restoreAllMocks());

/**
 * Sends a synthetic drop to the parent of the first draggable element. It bubbles, so a handler
 * further up gets it too. At least one tab must be on screen, or nothing is sent.
 */
const drop = (data: object) => {
  const dataTransfer = new DataTransfer();
  dataTransfer.setData(chatTabTransferType, JSON.stringify(data));
  const strip = document.querySelector("[draggable]")?.parentElement;
  strip?.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true }));
};
const fails = () => Promise.reject(new Error("the source is silent"));
/**
 * Appears without a leading "Error: ", because the code under test shows a phrase here and not an
 * Error object.
 */
const retained = "The tab transfer could not be safely rolled back; the adopted tab was retained";

describe("a window that takes a tab over", () => {
  // The session id only has to differ from the window's own for the drop to count as foreign.
  const dropForeign = () => drop({ transferId, sourceWindowSessionId: "another" });

  // The rows cover the ways to keep a tab: acknowledged, failed but with a receipt, and failed
  // with neither receipt nor abort. Only the last one leaves a message.
  test.each([
    ["when the source answers", { acknowledge: () => undefined, hasReceipt: false }, []],
    ["when the source has given it up", { acknowledge: fails, hasReceipt: true }, []],
    ["in doubt, and says so", { acknowledge: fails, hasReceipt: false }, [retained]],
  ])("keeps it %s", async (_when, { acknowledge, hasReceipt }, messages) => {
    host.answer(acknowledgeChatTabTransfer, () => {
      // Written inside the answer, so the receipt appears after the adoption and before the
      // failure, like a source that removed its tab while its reply got lost.
      if (hasReceipt) writeTransferReceipt(transferId, payload.tabInstanceId);
      return acknowledge();
    });
    // Matters for the last row only; the first never rejects, and the second finds the receipt
    // beforehand.
    host.answer(rejectChatTabTransfer, () => ({ aborted: false }));
    const { tabs, selected, store } = await openWindow();
    // Gives chat 4 a draft while it has no tab here, so that the two texts have to be joined.
    writeDraftText(store, 4, "written here");
    dropForeign();
    await vi.waitFor(() => expect(host.take(acknowledgeChatTabTransfer)).toHaveLength(1));
    await vi.waitFor(() => expect(shown).toEqual(messages));
    expect([tabs(), selected()]).toEqual([["Photos", "Tides", "Bookings", "Night bus"], "Photos"]);
    expect(findOwnChatTab(4)).toMatchObject({ tabInstanceId: payload.tabInstanceId });
    expect(store.get(chatDraftInputsAtom).get(4)).toBe("half a thought\n\nwritten here");
    expect(store.get(previewModeAtom)).toBe("code");
    // Holds in all rows: the receipt was never written, or it was cleared when it was found.
    expect(hasTransferReceipt(transferId, payload.tabInstanceId)).toBe(false);
  });

  test("shows again what it showed when the source keeps the tab", async () => {
    host.answer(acknowledgeChatTabTransfer, fails);
    // With no receipt and an abort, the source certainly still has the tab, so the adopted copy
    // has to go.
    host.answer(rejectChatTabTransfer, () => ({ aborted: true }));
    const { tabs, selected, store } = await openWindow();
    dropForeign();
    await vi.waitFor(() => expect(shown).toEqual(["Error: the source is silent"]));
    expect([tabs(), selected()]).toEqual([["Tides", "Bookings", "Night bus"], "Tides"]);
    expect(findOwnChatTab(4)).toBeUndefined();
    // The chat had no draft before, so the entry itself must be gone, not just emptied.
    expect(store.get(chatDraftInputsAtom).has(4)).toBe(false);
    expect(store.get(previewModeAtom)).toBe("preview");
  });

  test("refuses a chat that it has a tab for, and its own tabs", async () => {
    host.answer(rejectChatTabTransfer, () => ({ aborted: true }));
    const { tabs } = await openWindow({ openChatIds: [1, 4] });
    // The window's own session id marks a drop from its own strip, which must not ask the host for
    // anything.
    drop({ transferId, sourceWindowSessionId: currentWindowSessionId() });
    expect(host.take(adoptChatTabTransfer)).toEqual([]);
    // Chat 4 is already open here, so the adoption fails before the payload is written, and the
    // host gets one rejection.
    dropForeign();
    await vi.waitFor(() =>
      expect(shown).toEqual(["Error: This window already has an independent tab for that chat"]),
    );
    expect([tabs(), host.take(rejectChatTabTransfer)]).toEqual([
      ["Tides", "Photos"],
      [{ transferId }],
    ]);
  });
});

describe("a window whose tab is taken over", () => {
  const record = () => localStorage.getItem(chatTabStorageKey(currentWindowSessionId()));
  // Takes the instance of chat 1 by default and returns the id it used, so that a test can look
  // for the matching receipt.
  const remove = (tabInstanceId = findOwnChatTab(1)?.tabInstanceId ?? "") => {
    removeTransferredChatTabBus.emit({ transferId, tabInstanceId, chatId: 1 });
    return tabInstanceId;
  };

  test("offers it when it is dragged, with all that was written in the chat", async () => {
    const { tab, tabs, store } = await openWindow();
    // Text set aside and text typed later are separate until the offer, which has to carry both.
    const release = holdDraft(store, 1, { text: "set aside", attachments: [] });
    writeDraftText(store, 1, "edited");
    await tab("Tides").dropTo(tab("Bookings"));
    const presentation = { draftInput: "set aside\n\nedited" };
    expect(host.take(beginChatTabTransfer)).toMatchObject([
      { tabs: [{ chatId: 1 }, {}, {}], payload: { chatId: 1, appId: 1, presentation } },
    ]);
    remove();
    await vi.waitFor(() => expect(tabs()).toEqual(["Bookings", "Night bus"]));
    // The removal deleted the held draft, so releasing it afterwards finds nothing to give back.
    expect(release()).toBe(false);
  });

  test("closes it, with a receipt, and shows the next one", async () => {
    const { tabs, selected } = await openWindow();
    const instance = remove();
    await vi.waitFor(() => expect(tabs()).toEqual(["Bookings", "Night bus"]));
    // "Tides" was selected, and the first tab left after it is "Bookings".
    expect([selected(), findOwnChatTab(1)]).toEqual(["Bookings", undefined]);
    expect(hasTransferReceipt(transferId, instance)).toBe(true);
    expect(host.take(confirmSourceChatTabRemoval)).toHaveLength(1);
  });

  test("keeps all as it was when the host does not take the confirmation", async () => {
    host.answer(confirmSourceChatTabRemoval, fails);
    const { tabs, selected } = await openWindow();
    // The raw text is compared later, so the rollback must bring back the very same record and not
    // merely the same tabs.
    const before = record();
    const instance = remove();
    await vi.waitFor(() => expect(shown).toEqual(["Error: the source is silent"]));
    expect([tabs(), selected(), record()]).toEqual([
      ["Tides", "Bookings", "Night bus"],
      "Tides",
      before,
    ]);
    expect(hasTransferReceipt(transferId, instance)).toBe(false);
    host.answer(confirmSourceChatTabRemoval, () => undefined);
  });

  test("keeps another tab of the same chat", async () => {
    const { tabs } = await openWindow();
    // An instance id that this window doesn't have stands for a tab that was replaced by a new one
    // for the same chat. The new one stays, yet the receipt and the confirmation are still
    // expected.
    const instance = remove("44444444-4444-4444-8444-444444444444");
    await vi.waitFor(() => expect(host.take(confirmSourceChatTabRemoval)).toHaveLength(1));
    expect([tabs()[0], hasTransferReceipt(transferId, instance)]).toEqual(["Tides", true]);
  });
});
