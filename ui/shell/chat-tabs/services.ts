import type { RegisteredRouter } from "@tanstack/react-router";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import type { IpcClient } from "#bridge/window/ipc-client.ts";
import type { WindowStateStore } from "../state/store.ts";
import type { ChatTabActions } from "./actions.ts";
import type { ChatTabPresentations } from "./presentations.ts";
import { readOwnChatTabs } from "./session-storage.ts";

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
  /** True while the composer holds files, which can't move to another window. */
  hasPendingAttachments?: () => boolean;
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
  getSnapshot(appId: number): {
    history: readonly string[];
    position: number;
    currentUrlSource: PreviewRouteSource;
  };
  /** True when the app's preview is on the page. */
  hasTarget(appId: number): boolean;
  send(appId: number, event: PreviewFrameEvent): void;
}

type PreviewRouteSource = "none" | "velkrin-studio" | "app";

export type PreviewFrameEvent =
  | {
      type: "RESTORE_PRESENTATION";
      history: readonly string[];
      position: number;
      source?: PreviewRouteSource;
      preserveHistoryOnNextReplacement?: boolean;
    }
  | { type: "SELECTION_RESTORE_QUEUED" };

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
