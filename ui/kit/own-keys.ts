import type { KeyboardEvent } from "react";

/** While an input method composes a word, the keys are its own: Enter only takes the word over. */
export function ownKeys<Event extends KeyboardEvent>(onKeyDown?: (event: Event) => void) {
  return (event: Event) => {
    if (!event.nativeEvent.isComposing) onKeyDown?.(event);
  };
}
