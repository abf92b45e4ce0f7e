import { useQueryClient } from "@tanstack/react-query";
import { useStore } from "jotai";
import { useCallback, useEffect, useEffectEvent, useSyncExternalStore } from "react";
import type { ChatStreamSnapshot } from "#bridge/shared/chat-turns/chat-stream.ts";
import { useKeyedSnapshot } from "#ui/base/hooks/store-hooks.ts";
import { userSettingsQuery } from "#ui/base/data/use-settings.ts";
import { usePackageManagerWarningManager } from "../app-run/package-manager-warnings.ts";
import type { ChatStreamRuntimeDeps } from "./finished-turn.ts";
import type { FinishedChatStream } from "./manager.ts";
import { useChatStreamManager } from "./provider.ts";

/** The turns of a chat; nothing where no chat is open. */
export function useChatStreamState(chatId: number | null): ChatStreamSnapshot | null {
  const manager = useChatStreamManager();
  const subscribe = useCallback(
    (listener: () => void) =>
      chatId === null ? () => {} : manager.ensure(chatId).subscribe(listener),
    [manager, chatId],
  );
  return useSyncExternalStore(subscribe, () =>
    chatId === null ? null : manager.getSnapshot(chatId),
  );
}

/** The answer as far as it can be foreseen; empty most of the time. */
export function useChatStreamPreviewText(chatId: number): string {
  return useKeyedSnapshot(useChatStreamManager().previews, chatId);
}

/** Calls back when a turn ends, in whichever chat. */
export function useOnStreamFinished(callback: (turn: FinishedChatStream) => void): void {
  const manager = useChatStreamManager();
  const onFinished = useEffectEvent(callback);
  useEffect(() => manager.subscribeStreamFinished((turn) => onFinished(turn)), [manager]);
}

/** Lets finished turns change the rest of the window and the preview. */
export function useChatStreamRuntimeDeps(
  requestCapture: ChatStreamRuntimeDeps["requestCapture"],
): void {
  const manager = useChatStreamManager();
  const { setWarning } = usePackageManagerWarningManager();
  const store = useStore();
  const queryClient = useQueryClient();
  useEffect(
    () =>
      manager.registerRuntimeDeps({
        store,
        queryClient,
        getSettings: () => queryClient.getQueryData(userSettingsQuery.queryKey) ?? null,
        setPackageManagerWarning: setWarning,
        requestCapture,
      }),
    [manager, store, queryClient, setWarning, requestCapture],
  );
}
