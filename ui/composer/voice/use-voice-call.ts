/*
 * Connects a chat's `VoiceCall` to React. Transcribed turns go out through `onTurn`, and once the
 * reply has stopped streaming, the chat's last assistant message goes back to the call, which
 * speaks it and listens again. The returned object combines the call's state with the controls
 * that a view needs.
 */
import { useStore } from "jotai";
import { useEffect, useEffectEvent, useLayoutEffect } from "react";
import { useChatState } from "#ui/base/hooks/use-chat-state.ts";
import { useStoreSnapshot } from "#ui/base/hooks/store-hooks.ts";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { lastAssistantMessage } from "./spoken-message.ts";
import { VoiceCall } from "./voice-call.ts";

interface VoiceCallOptions {
  chatId: number;
  isStreaming: boolean;
  onTurn: (text: string) => Promise<void>;
}

const lastAnswerOf = (store: WindowStateStore, chatId: number) =>
  lastAssistantMessage(store.get(chatMessagesAtom).get(chatId) ?? []);

/** The voice call of a chat. It ends when the view leaves the chat. */
export function useVoiceCall({ chatId, isStreaming, onTurn }: VoiceCallOptions) {
  const store = useStore();
  const [call] = useChatState(chatId, () => new VoiceCall());
  const state = useStoreSnapshot(call.state);
  // Lets the listener, connected once, reach the newest `onTurn`. Reconnecting for each new
  // callback would run the cleanup, which ends the call.
  const sendTurn = useEffectEvent(onTurn);
  // The call must have ended by the time that `sendTurn` sends to the next chat.
  useLayoutEffect(
    () => call.connect({ onTurn: (text) => sendTurn(text), onError: showError }),
    [call],
  );

  // Also true between sending a turn and the start of streaming. The old answer is offered then,
  // and the call skips it by its id.
  const awaitsAnswer = state.status === "thinking" && !isStreaming;
  useEffect(() => {
    if (!awaitsAnswer) return undefined;
    const offerAnswer = () => {
      const answer = lastAnswerOf(store, chatId);
      if (answer) call.receive(answer);
    };
    // The answer may already be in the store, and `sub` reports only later changes.
    offerAnswer();
    return store.sub(chatMessagesAtom, offerAnswer);
  }, [awaitsAnswer, call, store, chatId]);

  return {
    ...state,
    isActive: state.status !== "idle",
    startCall: () => call.start(lastAnswerOf(store, chatId)?.id),
    endCall: () => call.end(),
    interrupt: () => call.interrupt(),
  };
}
