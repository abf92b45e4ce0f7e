import { useState } from "react";

/** The state of a dialog that adds an item or edits one. Its `key` gives each opening fresh fields. */
export function useEditDialog<Item>() {
  const [state, setState] = useState<{ key: number; open: boolean; item?: Item }>({
    key: 0,
    open: false,
  });
  return {
    ...state,
    show: (item?: Item) => setState(({ key }) => ({ key: key + 1, open: true, item })),
    onOpenChange: (open: boolean) => setState((current) => ({ ...current, open })),
  };
}
