import { type PrimitiveAtom, useStore } from "jotai";
import { useState } from "react";

/**
 * The fields of a form. What is typed for something new outlives a dialog that was closed without
 * saving: `kept` holds it until `forget`.
 */
export function useFormWithKeptTexts<Form extends object, Texts extends Partial<Form>>(
  initial: () => Form,
  kept: PrimitiveAtom<Texts> | null,
) {
  const store = useStore();
  const [form, setForm] = useState(() => ({ ...initial(), ...(kept && store.get(kept)) }));
  const change = (fields: Partial<Form>) => {
    setForm((last) => ({ ...last, ...fields }));
    if (!kept) return;
    const texts = store.get(kept);
    const typed = Object.entries(fields).filter(([name]) => name in texts);
    store.set(kept, { ...texts, ...Object.fromEntries(typed) });
  };
  return { form, change };
}
