import { useState } from "react";
import { deepEqual } from "#bridge/shared/state/transition.ts";
import { useOpenings } from "#ui/kit/use-openings.ts";
import { changedFields } from "#ui/shared/changed-fields.ts";

/**
 * The form of a dialog. It starts from `source` at every opening. When the source changes while the
 * dialog is open, as another window may do, the fields follow it in which the user has not typed.
 */
export function useDraft<Draft extends object>(source: Draft, isOpen: boolean) {
  const opening = useOpenings(isOpen);
  const [state, setState] = useState({ opening, source, draft: source });
  if (isOpen && state.opening !== opening) setState({ opening, source, draft: source });
  else if (isOpen && !deepEqual(state.source, source))
    setState({
      opening,
      source,
      draft: { ...source, ...changedFields(state.source, state.draft) },
    });
  const change = (changes: Partial<Draft>) =>
    setState((last) => ({ ...last, draft: { ...last.draft, ...changes } }));
  return [state.draft, change] as const;
}
