/*
 * Moves a tab offered by another window into this one and undoes that if the source turns out to
 * keep it. The payload is written to session storage, shown, checked, published and only then
 * acknowledged to the host. When a step fails after the write, a receipt from the source or the
 * host's answer to a rejection decides between keeping the tab and giving it back. Giving back
 * relies on a snapshot taken before the first change, and resets the adopted chat's entries rather
 * than whole collections.
 */
import type { ChatTabTransferPayload } from "#bridge/shared/window-sessions.ts";
import {
  closedChatTabsAtom,
  openChatTabAtom,
  openChatTabIdSetAtom,
  openChatTabsAtom,
  persistChatTabSessionAtom,
} from "#ui/base/state/chat-tabs.ts";
import { chatDraftInputsAtom } from "#ui/base/state/chats.ts";
import { withEntry, withMember, withoutEntry, withoutMember } from "#ui/base/state/collections.ts";
import { selectedComponentsAtom, terminalOpenByChatAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { restoreDraft } from "#ui/shared/drafts.ts";
import { restoreTabOrder } from "./order.ts";
import { chatIdAt } from "./presentations.ts";
import { type ChatTabs, publishChatTabOwnership } from "./services.ts";
import {
  assertChatTabPresence,
  clearTransferReceipt,
  findOwnChatTab,
  hasTransferReceipt,
  removeChatTabInstance,
  writeAdoptedChatTab,
} from "#ui/base/chat-tabs/session-storage.ts";
import { phrase } from "#ui/base/translations/translator.ts";

/**
 * Takes over a tab that another window offers. In doubt the tab stays here, so that it never
 * disappears from both.
 */
export async function adoptTransferredChatTab(tabs: ChatTabs, transferId: string): Promise<void> {
  const { host } = tabs.window;
  // Taken before the first await, so it holds nothing of the adoption.
  const before = takeSnapshot(tabs);
  // Resolves to whether the host aborted the transfer. A failed call counts as false, because it
  // doesn't prove that the source still has the tab.
  const reject = () =>
    host.rejectChatTabTransfer({ transferId }).then(
      ({ aborted }) => aborted,
      () => false,
    );
  let adopted: ChatTabTransferPayload | undefined;
  try {
    const payload = await host.adoptChatTabTransfer({ transferId });
    // A window holds one tab per chat. Checking before the write means that a refusal leaves
    // nothing here to undo.
    if (findOwnChatTab(payload.chatId))
      throw new Error(String(phrase("home:shell.chatTabs.hasTabAlready")));
    writeAdoptedChatTab(payload);
    // Set only after the write has succeeded. Up to here a failure takes the short way out in the
    // catch block; from here on the tab exists in storage and its fate has to be settled.
    adopted = payload;
    showAdoptedTab(tabs, payload);
    assertChatTabPresence(payload.tabInstanceId, "present");
    await publishChatTabOwnership(tabs.window);
    // A failure here is ambiguous: the source may have given the tab up although the answer never
    // arrived.
    await host.acknowledgeChatTabTransfer({ transferId });
    clearTransferReceipt(transferId);
  } catch (error) {
    if (!adopted) {
      await reject();
      showError(error);
      return;
    }
    const { tabInstanceId } = adopted;
    // The source writes the receipt when it gives the tab up. It has served its purpose once seen,
    // so it is cleared at once.
    const isGivenUpBySource = () => {
      const isGivenUp = hasTransferReceipt(transferId, tabInstanceId);
      if (isGivenUp) clearTransferReceipt(transferId);
      return isGivenUp;
    };
    if (isGivenUpBySource()) return;
    const isAborted = await reject();
    // The receipt is looked for again, since the source may have written it while the rejection
    // was under way. Without an abort and without a receipt the tab stays, and the user is told.
    if (isAborted) await giveBack(tabs, adopted, before, error);
    else if (!isGivenUpBySource()) showError(phrase("home:shell.chatTabs.tabTransferCouldNot"));
  }
}

/**
 * The incoming draft joins what was already written here: "half a thought" and "written here"
 * become one text with a blank line between them. The presentation is remembered before the chat
 * is selected, and the session is persisted last so that it covers all these changes.
 */
function showAdoptedTab({ window: { store }, presentations, actions }: ChatTabs, tab: Adopted) {
  const { chatId, appId, presentation } = tab;
  store.set(openChatTabAtom, chatId);
  // The user may have written here too, before closing the chat's tab.
  restoreDraft(store, chatId, { text: presentation.draftInput, attachments: [] });
  store.set(terminalOpenByChatAtom, (open) => withEntry(open, chatId, presentation.terminalOpen));
  presentations.remember(chatId, presentation);
  actions.select({ id: chatId, appId });
  store.set(persistChatTabSessionAtom);
}

type Adopted = ChatTabTransferPayload;
type Snapshot = ReturnType<typeof takeSnapshot>;

/** How the window stood before the adoption. */
function takeSnapshot({ window, presentations }: ChatTabs) {
  const { store, router, getChats, previewFrames } = window;
  const location = router.latestLocation;
  const appId = store.get(selectedAppIdAtom);
  // Undefined when the address names no chat or one that is not in the list; showAgain then
  // restores the panels and the address by hand.
  const shownChat = getChats().find(({ id }) => id === chatIdAt(location));
  return {
    order: store.get(openChatTabsAtom),
    closedIds: store.get(closedChatTabsAtom),
    openIds: store.get(openChatTabIdSetAtom),
    drafts: store.get(chatDraftInputsAtom),
    terminals: store.get(terminalOpenByChatAtom),
    appId,
    href: location.href,
    panels: presentations.capturePanels(),
    selectedComponents: store.get(selectedComponentsAtom),
    previewFrame: appId === null ? undefined : previewFrames?.getSnapshot(appId),
    shown: shownChat && {
      chat: shownChat,
      presentation: presentations.captureTabPresentation(shownChat),
    },
  };
}

/** Leaves the tab to its source and shows what the window showed before. */
async function giveBack(
  tabs: ChatTabs,
  { tabInstanceId, chatId }: Adopted,
  before: Snapshot,
  cause: unknown,
): Promise<void> {
  const { store, router } = tabs.window;
  try {
    // Storage goes first. If the removal fails, the tab stays on screen too, so that the strip and
    // the storage still agree.
    removeChatTabInstance(tabInstanceId);
  } catch (error) {
    showError(error);
    return;
  }
  // Touches only the adopted chat, so changes made to others meanwhile survive. If {1, 2} became
  // {1, 2, 4, 5} and chat 4 was adopted, the result is {1, 2, 5}.
  const asBefore = (ids: ReadonlySet<number>, earlier: ReadonlySet<number>) =>
    (earlier.has(chatId) ? withMember : withoutMember)(ids, chatId);
  // Only undefined counts as no entry, so an earlier false or empty string is put back as a value.
  const entryAsBefore = <V>(map: ReadonlyMap<number, V>, earlier: ReadonlyMap<number, V>) => {
    const value = earlier.get(chatId);
    return value === undefined ? withoutEntry(map, chatId) : withEntry(map, chatId, value);
  };
  store.set(openChatTabsAtom, (order) => restoreTabOrder(order, before.order, chatId));
  store.set(closedChatTabsAtom, (ids) => asBefore(ids, before.closedIds));
  store.set(openChatTabIdSetAtom, (ids) => asBefore(ids, before.openIds));
  const { pathname, href } = router.latestLocation;
  // The view goes back only if the user is still on the chat page, or if the address has not
  // changed since the snapshot. Someone who has moved on to another page is left there.
  const isStillShown = pathname === "/chat" || href === before.href;
  if (store.get(selectedChatIdAtom) === chatId && isStillShown) showAgain(tabs, before);
  store.set(chatDraftInputsAtom, (drafts) => entryAsBefore(drafts, before.drafts));
  store.set(terminalOpenByChatAtom, (open) => entryAsBefore(open, before.terminals));
  tabs.presentations.forget(chatId);
  // A failure to publish is swallowed, so that the message shown is the cause of the whole
  // rollback.
  await publishChatTabOwnership(tabs.window).catch(() => {});
  showError(cause);
}

function showAgain({ window, presentations, actions }: ChatTabs, before: Snapshot): void {
  const { store, router, previewFrames } = window;
  if (before.shown) {
    presentations.remember(before.shown.chat.id, before.shown.presentation);
    actions.select(before.shown.chat);
    return;
  }
  // No chat was shown before, so there is none to select: selection, panels, selected components
  // and preview are set one by one, and then the address.
  store.set(selectedChatIdAtom, null);
  store.set(selectedAppIdAtom, before.appId);
  presentations.restorePanels(before.panels);
  store.set(selectedComponentsAtom, before.selectedComponents);
  if (before.appId !== null && before.previewFrame) {
    const { history, position, currentUrlSource: source } = before.previewFrame;
    previewFrames?.send(before.appId, { type: "RESTORE_PRESENTATION", history, position, source });
  }
  void router.navigate({ href: before.href });
}
