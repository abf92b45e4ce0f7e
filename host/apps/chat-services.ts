/*
 * Bundles what the apps side offers to the chats behind the `ChatServices` interface; `satisfies`
 * checks the object against it and still leaves each member its own exact type.
 */
import type { ChatServices } from "#host/chat/records/services.ts";
import { gitResolveRef } from "#host/git/index.ts";
import { ensureDefaultChatProject } from "./default-chat-project.ts";
import { firstPromptCreations } from "./first-prompt-creations.ts";
import { resolveAppDirectory } from "./names.ts";
import { appOperationCoordinator } from "./operation-coordinator.ts";

/** What the requests on chats need of the apps. */
export const appServicesForChats = {
  operations: appOperationCoordinator,
  // The folder is worked out from the given record at each call, not kept here.
  currentCommit: (app) => gitResolveRef({ path: resolveAppDirectory(app) }),
  ensureDefaultChatProject,
  firstPrompts: firstPromptCreations,
} satisfies ChatServices;
