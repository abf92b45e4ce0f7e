import { useEffect, useEffectEvent } from "react";

/** Listens to an element outside the component for as long as the component is mounted. */
export function useEvent<Type extends keyof GlobalEventHandlersEventMap>(
  target: EventTarget,
  type: Type,
  listener: (event: GlobalEventHandlersEventMap[Type]) => void,
): void {
  const onEvent = useEffectEvent((event: Event) =>
    listener(event as GlobalEventHandlersEventMap[Type]),
  );
  useEffect(() => {
    const forward = (event: Event) => onEvent(event);
    target.addEventListener(type, forward);
    return () => target.removeEventListener(type, forward);
  }, [target, type]);
}
