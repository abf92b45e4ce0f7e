import { useEffect, useMemo, useReducer, useRef } from "react";

/**
 * As `useState`, in a view that stays when the chat changes: every visit to a chat begins with a new
 * value, and a setter of an earlier visit does nothing.
 */
export function useChatState<Value>(chatId: number | null, create: () => Value) {
  const [, renderAgain] = useReducer((count: number) => count + 1, 0);
  // Not a state that is set while rendering: with every chat the whole view would run twice.
  // oxlint-disable-next-line react/memo-dependencies react-hooks/exhaustive-deps -- once a visit
  const visit = useMemo(() => ({ value: create() }), [chatId]);
  const setValue = (value: Value) => {
    if (visit.value === value) return;
    // oxlint-disable-next-line react/immutability -- the view reads it anew
    visit.value = value;
    renderAgain();
  };
  return [visit.value, setValue] as const;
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
