import { useStore } from "jotai";
import { useMemo, useState } from "react";
import { deepEqual } from "#bridge/shared/state/transition.ts";
import { useOpenings } from "#ui/kit/use-openings.ts";
import { begunFieldAtom } from "#ui/base/state/begun.ts";
import { changedFields } from "#ui/shared/changed-fields.ts";

/**
 * The form of a dialog. It starts from `source` at every opening. When the source changes while the
 * dialog is open, as another window may do, the fields follow it in which the user has not typed.
 * What he has entered for something new is kept under the name `keptAs`, until `forget` is called.
 * With another `subject` the form starts anew: it is no longer about the same thing.
 */
export function useDraft<Draft extends object>(
  source: Draft,
  isOpen: boolean,
  keptAs: string | null = null,
  subject?: unknown,
) {
  const opening = useOpenings(isOpen);
  const store = useStore();
  const kept = useMemo(() => keptAs && begunFieldAtom<Partial<Draft>>(keptAs), [keptAs]);
  const [state, setState] = useState({ opening, subject, source, draft: source });
  if (isOpen && (state.opening !== opening || state.subject !== subject))
    setState({ opening, subject, source, draft: { ...source, ...(kept && store.get(kept)) } });
  else if (isOpen && !deepEqual(state.source, source))
    setState({
      opening,
      subject,
      source,
      draft: { ...source, ...changedFields(state.source, state.draft) },
    });
  const change = (changes: Partial<Draft>) => {
    setState((last) => ({ ...last, draft: { ...last.draft, ...changes } }));
    if (kept) store.set(kept, { ...store.get(kept), ...changes });
  };
  const forget = () => {
    if (kept) store.set(kept, undefined);
  };
  return [state.draft, change, forget] as const;
}
