/*
 * Builds the objects that run a window's tabs and ties their session to the life of the component.
 * The window object comes first, the presentations use it, the actions use both, and the session
 * gets all three.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useRouter } from "@tanstack/react-router";
import { useStore } from "jotai";
import { useEffect, useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { ChatTabActions } from "./actions.ts";
import { ChatTabPresentations } from "./presentations.ts";
import type { ChatTabServices, ChatTabWindow } from "./services.ts";
import { allChatsQuery, ChatTabSession } from "./session.ts";

/** The window's tabs at work, with the services that are there at the first call. */
export function useChatTabs(services: ChatTabServices) {
  const store = useStore();
  const router = useRouter();
  const queryClient = useQueryClient();
  // Kept in state so that every render returns the same object, and the effect below doesn't
  // restart the session.
  const [tabs] = useState(() => {
    const window: ChatTabWindow = {
      ...services,
      store,
      router,
      host: ipcClient.windowInfrastructure,
      // Reads the cache at each call, so callers get the current list, or an empty one before the
      // chats have loaded.
      getChats: () => queryClient.getQueryData(allChatsQuery.queryKey) ?? [],
    };
    const presentations = new ChatTabPresentations(window);
    const parts = { window, presentations, actions: new ChatTabActions(window, presentations) };
    return { ...parts, session: new ChatTabSession(parts, queryClient) };
  });
  // What start returns serves as the effect's cleanup.
  useEffect(() => tabs.session.start(), [tabs]);
  return tabs;
}
