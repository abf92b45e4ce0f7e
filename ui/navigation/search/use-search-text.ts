import { useState } from "react";
import { useDebouncedValue } from "#ui/base/hooks/use-debounced-value.ts";

const typingPauseMs = 150;

/** The text of a `SearchDialog`, which stays when the dialog closes, and what to search for. */
export function useSearchText() {
  const [typed, setTyped] = useState("");
  return {
    query: useDebouncedValue(typed, typingPauseMs),
    text: { typed, onTypedChange: setTyped },
  };
}
