import { useStore } from "jotai";
import { useState } from "react";
import { begunFieldAtom } from "#ui/base/state/begun.ts";

/**
 * The fields of a form. Of something new they are kept under this name: they come back until `forget` is
 * called, also after a quit.
 */
export function useForm<Form extends object>(
  initial: () => Form,
  /** Null for something that exists. */
  keptAs: string | null,
) {
  const store = useStore();
  const [kept] = useState(() => keptAs && begunFieldAtom<Partial<Form>>(keptAs));
  const [form, setForm] = useState(() => ({ ...initial(), ...(kept && store.get(kept)) }));
  return {
    form,
    change(fields: Partial<Form>): void {
      setForm((last) => ({ ...last, ...fields }));
      if (kept) store.set(kept, { ...store.get(kept), ...fields });
    },
    forget(): void {
      if (kept) store.set(kept, undefined);
    },
  };
}
