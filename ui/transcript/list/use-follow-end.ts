import { useAtom } from "jotai";
import { useEffect, useRef, useState } from "react";
import { useChatStreamState } from "#ui/shared/chat-stream/state-hooks.ts";
import { useHasChatMessages } from "#ui/base/data/use-chat-messages.ts";
import { pendingScrollToBottomAtom } from "#ui/base/state/chats.ts";
import { withoutMember } from "#ui/base/state/collections.ts";
import { EndFollower } from "./end-follower.ts";

/** An error draws the view to the end from this many pixels away. */
const errorReach = 220;

/** The list of a chat opens at its end and follows it; this adds the moments that bring it back. */
export function useFollowEnd(chatId: number | null): EndFollower {
  const [follower] = useState(() => new EndFollower());
  const stream = useChatStreamState(chatId);

  const turnId = stream?.invocationRef?.operationId;
  const seenTurnId = useRef(turnId);
  useEffect(() => {
    if (!turnId || turnId === seenTurnId.current) return;
    seenTurnId.current = turnId;
    follower.scrollToEnd();
  }, [follower, turnId]);

  const error = stream?.error;
  useEffect(() => {
    if (error && follower.distanceToEnd() <= errorReach) follower.scrollToEnd();
  }, [follower, error]);

  const [requests, setRequests] = useAtom(pendingScrollToBottomAtom);
  const isLoaded = useHasChatMessages(chatId);
  useEffect(() => {
    if (chatId === null || !isLoaded || !requests.has(chatId)) return undefined;
    follower.scrollToEnd();
    // The chat's tab restores its own offset in the next frame, unless it finds the request.
    const frame = requestAnimationFrame(() => setRequests((chats) => withoutMember(chats, chatId)));
    return () => cancelAnimationFrame(frame);
  }, [follower, chatId, isLoaded, requests, setRequests]);

  return follower;
}
