import type { AppDetails } from "#bridge/contracts/app.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import type { Shell } from "#host/desktop/types.ts";

/** What the requests on apps need of the subsystems above them. */
export interface AppServices {
  shell(): Pick<Shell, "dialogs" | "openPath" | "windows">;
  applicationVersion(): string;
  /** Quits the application and starts it again. */
  restart(): void;
  servers: AppServers;
  tellRunningApp: TellRunningApp;
  turns: AppTurns;
  /** All else that works on apps: test runs, steps between versions, operations on GitHub and so on. */
  backgroundWork: readonly BackgroundWork[];
  /** Ends a preview of an earlier version: what is made there would belong to no branch. */
  returnToBranch(appId: number): Promise<void>;
  /** Ends all that a quit ends, in every subsystem. The host can only start again after that. */
  endEverything(): Promise<void>;
  cloud: AppCloud;
  /** What a new file of this name holds: an office program refuses one that is empty. */
  newFileContent(path: string): Promise<string | Uint8Array>;
}

/** The development servers of apps. */
export interface AppServers {
  runningAppIds(): number[];
  stop(appId: number): Promise<void>;
  endTerminal(appId: number): void;
  /** Closes the app's runs, or those of all apps, for a step that nothing may cross. */
  fence(appId: number | "all"): RunFence;
  /** Drops the logs, terminal and run of an app that is gone, or of all apps. */
  forget(appId: number | "all"): Promise<void> | void;
}

/**
 * For whoever has changed files of an app: its sandbox, packages, server and pages follow. A turn does the
 * same at its end. Without `changedPaths`, any file may have changed.
 */
export type TellRunningApp = (change: {
  appId: number;
  changedPaths?: string[];
  fullSync?: boolean;
}) => void;

export interface RunFence {
  /** Ends when all that has been admitted is over. */
  seal(): Promise<void>;
  /** After this, the fence can only be released. */
  commit(): unknown;
  abort(): unknown;
  release(): unknown;
}

/** The running chat turns. Each hold lasts until the returned function is called. */
export interface AppTurns {
  /** New work on the chat is refused. */
  holdChatUnavailable(chatId: number): () => void;
  waitForChatActorIdle(chatId: number, options: { cancelActive: boolean }): Promise<unknown>;
  /** Ends the questions to the user that the chat still waits for. */
  settleUserInput(chatId: number): Promise<unknown>;
  settleChatActorsForDeletion(chatId: number): Promise<unknown>;
  /** New turns of the app's chats wait. */
  holdAppStreamStarts(appId: number): () => void;
  /** New work on the app is refused. */
  holdAppUnavailable(appId: number): () => void;
  /** Ends the turns, hand-offs and questions of every chat. */
  settleAllChats(): Promise<unknown> | void;
}

/** What a subsystem does on apps by itself. */
export interface BackgroundWork {
  name: string;
  /** Refuses new work on the app, or on all apps. */
  close(appId: number | "all"): ClosedWork;
}

export interface ClosedWork {
  /** Ends the work that is under way. */
  settle?(): Promise<unknown>;
  /** Changes the rows that belong to the app, in the transaction that deletes its own. */
  deleteRows?(): void;
  /** Drops what is kept for the app, which is gone now. */
  dispose?(): Promise<unknown>;
  /** Takes work again. */
  reopen(isDeleted: boolean): unknown;
}

/** What an app has in outside services. */
export interface AppCloud {
  /** The test user and branch exist only for tests. Each deletion returns whether it is gone. */
  deleteTestUser: (app: AppRecord) => Promise<boolean>;
  deleteTestBranch: (app: AppRecord) => Promise<boolean>;
  /** Returns whether the app is on its real database again. */
  leaveTestBranch: (app: AppRecord) => Promise<boolean>;
  /** Lets a later restore of the current version bring the database back with it. */
  markDatabaseBeforeChange: (app: AppRecord) => Promise<void>;
  /** Returns a warning when the file belongs to an edge function that fails to deploy. */
  deploySavedFile: (app: AppRecord, path: string, isNew: boolean) => Promise<string | undefined>;
  /** Never fails: a name that cannot be found is null. */
  lookUpNames: (
    app: AppRecord,
  ) => Promise<Pick<AppDetails, "supabaseProjectName" | "vercelTeamSlug">>;
}
