import { useEffect, useRef, useState } from "react";

/**
 * As `useState`, in a view that stays when the chat changes: every visit to a chat begins with a new
 * value, and a setter of an earlier visit does nothing.
 */
export function useChatState<Value>(chatId: number | null, create: () => Value) {
  const [last, setLast] = useState(() => ({ chatId, visit: 0, value: create() }));
  const state = last.chatId === chatId ? last : { chatId, visit: last.visit + 1, value: create() };
  if (state !== last) setLast(state);
  const setValue = (value: Value) =>
    setLast((current) =>
      current.visit === state.visit && current.value !== value ? { ...current, value } : current,
    );
  return [state.value, setValue] as const;
}

/** As `useRef`; what an earlier visit still does with its own changes nothing here. */
export function useChatRef<Value>(chatId: number | null, first: Value): { current: Value } {
  return useChatState(chatId, () => ({ current: first }))[0];
}

/** Calls what was passed last for a chat when the view leaves that chat, or goes. */
export function useOnLeaveChat(chatId: number | null, leave: () => void): void {
  const callbacksRef = useRef(new Map<number | null, () => void>());
  useEffect(() => void callbacksRef.current.set(chatId, leave));
  useEffect(() => {
    const callbacks = callbacksRef.current;
    return () => {
      callbacks.get(chatId)?.();
      callbacks.delete(chatId);
    };
  }, [chatId]);
}
