/*
 * Keeps one notifier while the calling component is mounted and feeds it from three sources:
 * finished turns, changes to the open requests and the window's focus.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useRouter } from "@tanstack/react-router";
import { useEffect, useState } from "react";
import { useOnStreamFinished } from "#ui/shared/chat-stream/state-hooks.ts";
import { useUserInputRequestStore } from "#ui/shared/user-input/use-user-input.ts";
import { ChatNotifier } from "./chat-notifier.ts";

/** Calls the user back to a chat that needs an answer or has finished. Once in a window. */
export function useChatEventNotifications(): void {
  const queryClient = useQueryClient();
  const router = useRouter();
  const requests = useUserInputRequestStore();
  // Built in the state's initializer, so a new render does not lose what the notifier keeps track
  // of.
  const [notifier] = useState(
    () =>
      new ChatNotifier(queryClient, () => {
        // Read at each call, not at render, so the answer stays right after navigation.
        const { pathname, search } = router.state.location;
        return pathname === "/chat" ? search.id : undefined;
      }),
  );

  useOnStreamFinished((turn) => void notifier.notifyFinishedTurn(turn));
  useEffect(
    () => requests.subscribe(() => notifier.followRequests(requests.getSnapshot().requests)),
    [requests, notifier],
  );
  useEffect(() => {
    const onFocus = () => notifier.handleWindowFocus();
    addEventListener("focus", onFocus);
    return () => removeEventListener("focus", onFocus);
  }, [notifier]);
}
