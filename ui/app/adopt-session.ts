import type { WindowBootstrap } from "#bridge/contracts/window-infrastructure.ts";
import {
  promotePriorChatTabWindowSession,
  pruneChatTabWindowSessions,
} from "#ui/base/chat-tabs/session-start.ts";
import { configureChatTabStorage } from "#ui/base/chat-tabs/session-storage.ts";
import { appRouter } from "./routes/router.tsx";
import { openChatTabAtom, reloadChatTabSessionAtom } from "#ui/base/state/chat-tabs.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";

/** Brings back the window's chat tabs, and opens the chat or app that the window is for. */
export function adoptSession(session: WindowBootstrap, store: WindowStateStore): void {
  const { windowSessionId, mayMigrateLegacyChatTabSession: isFirstWindow, initialEntity } = session;
  configureChatTabStorage(windowSessionId, { mayMigrateLegacySession: isFirstWindow });
  try {
    if (isFirstWindow) promotePriorChatTabWindowSession(localStorage, windowSessionId);
    pruneChatTabWindowSessions(localStorage, session.restorableWindowSessionIds);
    store.set(reloadChatTabSessionAtom);
  } catch (error) {
    console.error("Failed to initialize chat tab session storage", error);
  }
  if (initialEntity?.kind === "chat") store.set(openChatTabAtom, initialEntity.id);
  const target = initialNavigationTarget(session);
  // A page that was loaded again has its own address, which says more.
  if (target && appRouter.latestLocation.pathname === "/")
    void appRouter.navigate({ ...target, replace: true });
  selectRoutedApp(store);
}

/** The chat page does this too, but only after the sidebar has rendered the wrong panel. */
function selectRoutedApp(store: WindowStateStore): void {
  const { pathname, search } = appRouter.latestLocation;
  if (pathname === "/chat" && typeof search.appId === "number")
    store.set(selectedAppIdAtom, search.appId);
}

function initialNavigationTarget({ initialEntity: entity, initialChatAppId }: WindowBootstrap) {
  if (!entity) return null;
  return entity.kind === "chat"
    ? ({ to: "/chat", search: { id: entity.id, appId: initialChatAppId } } as const)
    : ({ to: "/app-details", search: { appId: entity.id } } as const);
}
