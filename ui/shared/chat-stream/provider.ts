/*
 * Creates a manager of chat turns for the current remote client and shares it with views through a
 * provider and a hook.
 */
import { useMemo } from "react";
import { useEntityDeletedHandler } from "#ui/base/services/entity-disposal.tsx";
import { createManagerProvider } from "#ui/machines/manager-provider.tsx";
import { useRemoteMachineManager } from "#ui/machines/remote-machine-provider.ts";
import { ChatStreamManager } from "./manager.ts";

const chatStream = createManagerProvider<ChatStreamManager>({
  name: "ChatStream",
  useOwnedManager: () => {
    const client = useRemoteMachineManager();
    // Streams keep the actors of the client they were made with, so another client needs another
    // manager.
    return useMemo(() => new ChatStreamManager(client), [client]);
  },
  useOnMount: (manager) => useEntityDeletedHandler("chat", manager.disposeKey),
});

/** Gives views the turns of all chats. */
export const ChatStreamProvider = chatStream.Provider;
export const useChatStreamManager = chatStream.useManager;
