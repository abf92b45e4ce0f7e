import type { ParsedLocation } from "@tanstack/react-router";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import type { ChatTabPresentation } from "#bridge/shared/window-sessions.ts";
import { chatDraftInputsAtom, pendingScrollToBottomAtom } from "#ui/base/state/chats.ts";
import { withEntry } from "#ui/base/state/collections.ts";
import {
  editorCursorAtom,
  isChatPanelHiddenAtom,
  isPreviewOpenAtom,
  previewModeAtom,
  selectedCodeFileAtom,
  selectedComponentsAtom,
  stagedDiffFileAtom,
  terminalOpenByChatAtom,
} from "#ui/base/state/panels.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import {
  findMessageList,
  nextFrame,
  readMessageListScroll,
  restoreMessageListScroll,
} from "#ui/shared/message-list.ts";
import type { ChatTabWindow } from "./services.ts";

type Chat = Pick<ChatListItem, "id" | "appId">;

/** The part of a presentation that every chat shares with the window. */
export type PanelView = Pick<
  ChatTabPresentation,
  | "selectedFile"
  | "editorCursor"
  | "stagedDiffFile"
  | "previewMode"
  | "isPreviewOpen"
  | "isChatPanelHidden"
>;

/** The chat that a page at this address shows. */
export function chatIdAt({ pathname, search }: Pick<ParsedLocation, "pathname" | "search">) {
  const { id } = search as { id?: number };
  return pathname === "/chat" && id !== undefined ? id : null;
}

/**
 * Remembers how each chat was shown: the window has one set of cells for that, which changes hands
 * whenever another chat is selected.
 */
export class ChatTabPresentations {
  readonly #window: ChatTabWindow;
  readonly #remembered = new Map<number, ChatTabPresentation>();
  /** Whose view the cells hold. */
  #shownChatId: number | null;
  /** Rises with every selection, which ends what an earlier one still has to restore. */
  #generation = 0;
  /** What the page does not show yet of the view that is being restored. */
  #restoring: Partial<Pick<ChatTabPresentation, "scrollTop" | "selectedComponents">> = {};

  constructor(window: ChatTabWindow) {
    this.#window = window;
    this.#shownChatId = window.store.get(selectedChatIdAtom);
  }

  /** As the chat is shown at the given address, else as it was shown last. */
  captureTabPresentation(
    { id, appId }: Chat,
    location: ParsedLocation = this.#window.router.latestLocation,
  ): ChatTabPresentation {
    const before = this.#remembered.get(id) ?? this.defaultTabPresentation(id);
    if (this.#shownChatId !== id || chatIdAt(location) !== id) return before;
    // A terminal and the versions stand in place of it.
    const list = findMessageList();
    const { store, previewFrames } = this.#window;
    const frame = previewFrames?.getSnapshot(appId);
    return {
      ...this.defaultTabPresentation(id),
      ...this.capturePanels(),
      previewHistory: [...(frame?.history ?? [])],
      previewHistoryPosition: frame?.position ?? 0,
      previewRouteSource: frame?.currentUrlSource ?? "none",
      scrollTop: list ? readMessageListScroll(list) : before.scrollTop,
      selectedComponents: store.get(selectedComponentsAtom),
      ...this.#restoring,
    };
  }

  capturePanels(): PanelView {
    const { store } = this.#window;
    return {
      selectedFile: store.get(selectedCodeFileAtom),
      editorCursor: store.get(editorCursorAtom),
      stagedDiffFile: store.get(stagedDiffFileAtom),
      previewMode: store.get(previewModeAtom),
      isPreviewOpen: store.get(isPreviewOpenAtom),
      isChatPanelHidden: store.get(isChatPanelHiddenAtom),
    };
  }

  /** What the tab of a chat shows that was never opened. */
  defaultTabPresentation(chatId: number): ChatTabPresentation {
    const { store } = this.#window;
    return {
      draftInput: store.get(chatDraftInputsAtom).get(chatId) ?? "",
      scrollTop: null,
      selectedFile: null,
      editorCursor: null,
      stagedDiffFile: null,
      previewHistory: [],
      previewHistoryPosition: 0,
      previewRouteSource: "none",
      previewMode: "preview",
      isPreviewOpen: true,
      isChatPanelHidden: false,
      terminalOpen: store.get(terminalOpenByChatAtom).get(chatId) ?? false,
      selectedComponents: [],
    };
  }

  remember(chatId: number, presentation: ChatTabPresentation): void {
    this.#remembered.set(chatId, presentation);
  }

  forget(chatId: number): void {
    this.#remembered.delete(chatId);
  }

  /** For the moment before the page leaves the address where it shows a chat. */
  rememberPresentationOnLeave(from?: ParsedLocation): void {
    const chat = this.#window.getChats().find(({ id }) => id === this.#shownChatId);
    if (chat) this.remember(chat.id, this.captureTabPresentation(chat, from));
  }

  /** Remembers the shown chat and shows another one as it was left. */
  switchTo(chat: Chat): void {
    this.rememberPresentationOnLeave();
    const presentation = this.#remembered.get(chat.id) ?? this.defaultTabPresentation(chat.id);
    this.restoreTabPresentation(presentation, chat.appId, chat.id);
  }

  /** For a selection that was made elsewhere, at once, while the page still shows the last chat. */
  followSelection(): void {
    const selected = this.#window.store.get(selectedChatIdAtom);
    if (selected === this.#shownChatId) return;
    const chat = this.#window.getChats().find(({ id }) => id === selected);
    if (chat) {
      this.switchTo(chat);
      return;
    }
    this.rememberPresentationOnLeave();
    this.cancelRestores();
    // A chat that was created just now is not in the list yet.
    if (selected !== null) this.restorePanels(this.defaultTabPresentation(selected));
    this.#shownChatId = selected;
  }

  restoreTabPresentation(presentation: ChatTabPresentation, appId: number, chatId: number): void {
    const { store, previewFrames } = this.#window;
    this.restorePanels(presentation);
    store.set(terminalOpenByChatAtom, (open) => withEntry(open, chatId, presentation.terminalOpen));
    // A page that is there stays: it may hold what the user has typed in it.
    if (!previewFrames?.hasTarget(appId))
      previewFrames?.send(appId, {
        type: "RESTORE_PRESENTATION",
        history: presentation.previewHistory,
        position: presentation.previewHistoryPosition,
        source: presentation.previewRouteSource,
        preserveHistoryOnNextReplacement: true,
      });
    this.#shownChatId = chatId;
    void this.#restoreWhenDrawn(presentation, appId, chatId);
  }

  /** Restores what the chat page shows beside the messages. */
  restorePanels(view: PanelView): void {
    const { store, clearCommitDialogState } = this.#window;
    store.set(selectedCodeFileAtom, view.selectedFile);
    store.set(editorCursorAtom, view.editorCursor);
    store.set(stagedDiffFileAtom, view.stagedDiffFile);
    store.set(previewModeAtom, view.previewMode);
    store.set(isPreviewOpenAtom, view.isPreviewOpen);
    store.set(isChatPanelHiddenAtom, view.isChatPanelHidden);
    clearCommitDialogState?.();
  }

  /** Ends whatever is still being restored. */
  cancelRestores(): void {
    this.#generation++;
    this.#restoring = {};
  }

  async #restoreWhenDrawn(
    { scrollTop, selectedComponents }: ChatTabPresentation,
    appId: number,
    chatId: number,
  ): Promise<void> {
    const { store, previewFrames } = this.#window;
    this.cancelRestores();
    const generation = this.#generation;
    const isValid = () =>
      generation === this.#generation && store.get(selectedChatIdAtom) === chatId;
    this.#restoring = { scrollTop, selectedComponents };

    // Whoever asked for the end of the chat gets that.
    const mayScroll = () => isValid() && !store.get(pendingScrollToBottomAtom).has(chatId);
    const scrolled = scrollTop === null ? null : restoreMessageListScroll(scrollTop, mayScroll);

    // The first frames belong to the change of the app, which forgets its picked components.
    await nextFrame();
    await nextFrame();
    if (!isValid()) return;
    store.set(selectedComponentsAtom, selectedComponents);
    previewFrames?.send(appId, { type: "SELECTION_RESTORE_QUEUED" });
    this.#restoring = { scrollTop };

    await scrolled;
    if (isValid()) this.#restoring = {};
  }
}
