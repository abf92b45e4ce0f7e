import { useCallback, useState } from "react";

export interface OpenState {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** A dialog about one thing, which it keeps while it fades out. */
export function useDialogSubject<Subject>() {
  const [state, setState] = useState<{ open: boolean; subject?: Subject }>({ open: false });
  const show = useCallback((subject: Subject) => setState({ open: true, subject }), []);
  const onOpenChange = (open: boolean) => setState((last) => ({ ...last, open }));
  return {
    subject: state.subject,
    show,
    close: () => onOpenChange(false),
    props: { open: state.open, onOpenChange },
  };
}
