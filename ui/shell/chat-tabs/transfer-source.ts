/*
 * Offers a dragged tab to other windows and later removes it once one of them has taken it. The
 * offer puts a transfer id into the drag and sends the tab's payload to the host under the same
 * id. The removal closes the tab, checks storage, leaves a receipt and confirms to the host, in
 * that order. If one of these steps fails, a rollback prepared beforehand restores the storage and
 * the atoms.
 */
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import type { TransferredChatTab } from "#bridge/contracts/window-infrastructure.ts";
import {
  closedChatTabsAtom,
  forgetChatTabAtom,
  openChatTabIdSetAtom,
  openChatTabsAtom,
  persistChatTabSessionAtom,
  reloadChatTabSessionAtom,
} from "#ui/base/state/chat-tabs.ts";
import { chatDraftInputsAtom } from "#ui/base/state/chats.ts";
import { withEntry, withoutEntry } from "#ui/base/state/collections.ts";
import { terminalOpenByChatAtom } from "#ui/base/state/panels.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { heldDraftsAtom, readWholeDraft } from "#ui/shared/drafts.ts";
import type { ChatTabs } from "./services.ts";
import {
  assertChatTabPresence,
  chatTabStorageKey,
  clearTransferReceipt,
  currentWindowSessionId,
  findOwnChatTab,
  readOwnChatTabs,
  writeTransferReceipt,
} from "#ui/base/chat-tabs/session-storage.ts";
import { writeTransferData } from "./transfer-data.ts";

/** Offers a tab that is being dragged to the other windows. False when it can't be dragged. */
export function offerChatTab(
  { window: { host, store }, presentations }: ChatTabs,
  chat: ChatListItem,
  drag: DataTransfer,
): boolean {
  try {
    const tabs = readOwnChatTabs();
    const tab = tabs.find(({ chatId }) => chatId === chat.id);
    // Without a stored record there is no instance id to hand over, so nothing has been started at
    // this point.
    if (!tab) return false;
    const transferId = crypto.randomUUID();
    // The draft replaces the captured one because it must include text that is being held aside:
    // "set aside" and "edited" travel as one text with a blank line between them.
    const presentation = {
      ...presentations.captureTabPresentation(chat),
      draftInput: readWholeDraft(store, chat.id).text,
    };
    presentations.remember(chat.id, presentation);
    // Browsers accept drag data only while dragstart is handled, so this has to run synchronously
    // and can't wait for the host.
    writeTransferData(drag, { transferId, sourceWindowSessionId: currentWindowSessionId() });
    const payload = { ...tab, appId: chat.appId, presentation };
    // The drop may reach the host first, which then waits for this.
    host.beginChatTabTransfer({ transferId, tabs, payload }).catch(showError);
    // Means that the drag may go ahead, not that the host has accepted the offer; a refusal shows
    // up later as a toast.
    return true;
  } catch (error) {
    showError(error);
    return false;
  }
}

/** Gives up a tab that another window has taken over. */
export async function handleTransferredTabRemoval(
  tabs: ChatTabs,
  tab: TransferredChatTab,
): Promise<void> {
  const { transferId, tabInstanceId, chatId } = tab;
  const { host } = tabs.window;
  try {
    const own = findOwnChatTab(chatId);
    // The window has since got a different tab for the same chat. That one stays, while the
    // receipt and the confirmation still go out for the instance that was transferred.
    if (own && own.tabInstanceId !== tabInstanceId) {
      writeTransferReceipt(transferId, tabInstanceId);
      await host.confirmSourceChatTabRemoval(tab);
      return;
    }
    // Has to come before removeTab, which drops the held drafts and may change the selection.
    const putBack = prepareRollback(tabs, tab);
    try {
      removeTab(tabs, chatId);
      assertChatTabPresence(tabInstanceId, "absent");
      // The receipt comes before the confirmation, which may get lost.
      writeTransferReceipt(transferId, tabInstanceId);
      await host.confirmSourceChatTabRemoval(tab);
      // Waits for the confirmation, so a refused removal has not discarded the presentation.
      tabs.presentations.forget(chatId);
    } catch (error) {
      // Restoring can throw as well, when storage doesn't take the old text; the outer catch then
      // shows that error.
      putBack();
      showError(error);
    }
  } catch (error) {
    showError(error);
  }
}

/**
 * The chat is forgotten first, so that the first remaining tab is a different one: with 1, 2 and 3
 * open and 1 selected, removing 1 selects 2. If another chat is selected, the selection is left
 * alone. Persisting comes last to save the final state.
 */
function removeTab({ window: { store }, actions }: ChatTabs, chatId: number): void {
  store.set(forgetChatTabAtom, chatId);
  store.set(heldDraftsAtom, (all) => withoutEntry(all, chatId));
  if (store.get(selectedChatIdAtom) === chatId) {
    const [next] = actions.tabs();
    if (next) actions.select(next);
    else actions.clearSelection();
  }
  store.set(persistChatTabSessionAtom);
}

/** Remembers how all stands now; the returned function brings it back. */
function prepareRollback(
  { window: { store, getChats }, presentations, actions }: ChatTabs,
  { transferId, chatId }: TransferredChatTab,
): () => void {
  // The session is kept as raw text, so that it can be written back exactly as it was, or removed
  // if there was none.
  const key = chatTabStorageKey(currentWindowSessionId());
  const session = localStorage.getItem(key);
  const order = store.get(openChatTabsAtom);
  const closedIds = store.get(closedChatTabsAtom);
  const openIds = store.get(openChatTabIdSetAtom);
  // The whole text, held parts included, goes into the plain draft, because removeTab deletes the
  // held entry and the rollback doesn't recreate it.
  const { text } = readWholeDraft(store, chatId);
  const drafts = withEntry(store.get(chatDraftInputsAtom), chatId, text);
  const terminals = store.get(terminalOpenByChatAtom);
  const isSelected = store.get(selectedChatIdAtom) === chatId;
  const chat = getChats().find(({ id }) => id === chatId);
  const presentation = chat && presentations.captureTabPresentation(chat);

  return () => {
    // Storage comes first, since it is the step that checks itself: if it throws, no atom has been
    // touched yet. The remembered values are set after the reload and so have the last word.
    restoreRawStorageItem(key, session);
    clearTransferReceipt(transferId);
    store.set(reloadChatTabSessionAtom);
    store.set(openChatTabsAtom, order);
    store.set(closedChatTabsAtom, closedIds);
    store.set(openChatTabIdSetAtom, openIds);
    store.set(chatDraftInputsAtom, drafts);
    store.set(terminalOpenByChatAtom, terminals);
    if (presentation) presentations.remember(chatId, presentation);
    if (chat && isSelected) actions.select(chat);
  };
}

/** Fails when the storage does not hold the text afterwards. */
function restoreRawStorageItem(key: string, text: string | null): void {
  // A null can't go through setItem, which would store the text "null" instead of leaving the key
  // absent.
  if (text === null) localStorage.removeItem(key);
  else localStorage.setItem(key, text);
  if (localStorage.getItem(key) !== text)
    throw new Error("Failed to durably restore chat tab session storage");
}
