import { atom, type PrimitiveAtom, useStore } from "jotai";
import { useState } from "react";

/** What the user has entered for something new. It outlives a dialog that was closed without saving. */
export const keptFieldsAtom = <Form extends object>(): PrimitiveAtom<Partial<Form>> =>
  atom<Partial<Form>>({});

/** The fields of a form. Those of something new come back until `forget` is called. */
export function useForm<Form extends object>(
  initial: () => Form,
  /** Null for something that exists. */
  kept: PrimitiveAtom<Partial<Form>> | null,
) {
  const store = useStore();
  const [form, setForm] = useState(() => ({ ...initial(), ...(kept && store.get(kept)) }));
  return {
    form,
    change(fields: Partial<Form>): void {
      setForm((last) => ({ ...last, ...fields }));
      if (kept) store.set(kept, (last) => ({ ...last, ...fields }));
    },
    forget(): void {
      if (kept) store.set(kept, {});
    },
  };
}
