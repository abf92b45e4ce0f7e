import { useState } from "react";
import { useOpenings } from "#ui/kit/use-openings.ts";

/**
 * The form of a dialog. It starts from `source` at every opening, and when the source changes
 * while the dialog is open. Sources compare by value, so that a refetch keeps what was typed.
 */
export function useDraft<Draft extends object>(source: Draft, isOpen: boolean) {
  const origin = JSON.stringify([useOpenings(isOpen), source]);
  const [state, setState] = useState({ origin, draft: source });
  if (isOpen && state.origin !== origin) setState({ origin, draft: source });
  const change = (changes: Partial<Draft>) =>
    setState((last) => ({ ...last, draft: { ...last.draft, ...changes } }));
  return [state.draft, change] as const;
}
