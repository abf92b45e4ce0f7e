import type { AppRecord } from "#host/core/database/index.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";

/** What the requests on chats need of other subsystems. */
export interface ChatServices {
  /** Admits the operations of one app in an order that keeps them out of each other's way. */
  operations: {
    run<T>(
      request: {
        appId: number;
        operation: string;
        /** A bare name claims the resource for writing. */
        resources: (string | { resource: string; mode: "read" | "write" })[];
        /** What the refusal names while a test recording holds the app. */
        refuseWhenRecording?: string;
      },
      work: () => Promise<T>,
    ): Promise<T>;
  };
  /** The commit that an app's repository stands at. */
  currentCommit(app: AppRecord): Promise<string>;
  ensureDefaultChatProject(): AppRecord | Promise<AppRecord>;
  /** Undoes what a first prompt created when its window gives up or closes. */
  firstPrompts: {
    track(operationId: string, owner: WindowEndpoint): void;
    complete(operationId: string, cleanup: () => Promise<void>): Promise<void>;
    commit(operationId: string): void;
  };
  /** Absent in a host that runs no chat turns: there is nothing to stop then. */
  turns?: ChatTurns;
}

/** The running turns, as those see them who change or delete a chat. */
export interface ChatTurns {
  assertAppAvailable(appId: number): void;
  /** Until the returned function is called, new work on the chat is refused. */
  holdChatUnavailable(chatId: number): () => void;
  /** Until the returned function is called, new turns of the chat wait. */
  holdChatStreamStarts(chatId: number): () => void;
  waitForChatActorIdle(chatId: number, options: { cancelActive: boolean }): Promise<unknown>;
  cancelChatStream(chatId: number, sender: WindowEndpoint): Promise<unknown>;
  /** Ends the questions to the user that the chat still waits for. */
  settleUserInput(chatId: number): Promise<unknown>;
  settleChatActorsForDeletion(chatId: number): Promise<unknown>;
}
