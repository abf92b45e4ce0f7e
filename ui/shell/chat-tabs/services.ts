import type { RegisteredRouter } from "@tanstack/react-router";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import type { IpcClient } from "#bridge/window/ipc-client.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import type { PreviewFrameEvent, PreviewIframeState } from "#ui/shared/preview/frame/state.ts";
import type { ChatTabActions } from "./actions.ts";
import type { ChatTabPresentations } from "./presentations.ts";
import { readOwnChatTabs } from "#ui/base/chat-tabs/session-storage.ts";

/** What the tabs work on. */
export interface ChatTabWindow extends ChatTabServices {
  store: WindowStateStore;
  router: RegisteredRouter;
  host: IpcClient["windowInfrastructure"];
  /** Every chat, as far as this window knows them now. */
  getChats: () => readonly ChatListItem[];
}

/** Parts of the window that the tabs go without where they are missing. */
export interface ChatTabServices {
  chatStreams?: ChatStreams;
  previewFrames?: PreviewFrames;
  /** True while the chat's composer holds files, which can't move to another window. */
  hasPendingAttachments?: (chatId: number) => boolean;
  /** Forgets the dialog that the code view would go back to. */
  clearCommitDialogState?: () => void;
}

/** The running turns of all chats. */
export interface ChatStreams {
  isActive(chatId: number): boolean;
  subscribeKey(chatId: number, listener: () => void): () => void;
  subscribeStreamFinished(listener: (turn: { chatId: number }) => void): () => void;
}

/** The preview of each app: its frame and where the user has been in it. */
interface PreviewFrames {
  getSnapshot(appId: number): Pick<PreviewIframeState, "history" | "position" | "currentUrlSource">;
  /** True when the app's preview is on the page. */
  hasTarget(appId: number): boolean;
  send(appId: number, event: PreviewFrameEvent): void;
}

/** The tabs of a window with all that belongs to them. */
export interface ChatTabs {
  window: ChatTabWindow;
  presentations: ChatTabPresentations;
  actions: ChatTabActions;
}

/** Tells the host which tabs this window holds, so that it finds the window of a chat. */
export async function publishChatTabOwnership({ host }: Pick<ChatTabWindow, "host">) {
  await host.setChatTabOwnership(readOwnChatTabs());
}
