import { useState } from "react";
import { showSuccess } from "#ui/base/toasts/toasts.tsx";

interface DialogState {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** A dialog around one change: it stays open while the change runs, and closes once it is made. */
export function useCollectionDialog({ open, onOpenChange }: DialogState) {
  const [isBusy, setBusy] = useState(false);

  /** Returns whether the change was made. */
  const run = async (change: () => Promise<unknown>, successMessage: string): Promise<boolean> => {
    setBusy(true);
    try {
      await change();
    } catch {
      // The failure has shown up as a toast of its own; the user may try again.
      return false;
    } finally {
      setBusy(false);
    }
    showSuccess(successMessage);
    onOpenChange(false);
    return true;
  };
  return {
    isBusy,
    run,
    /** For the dialog: Escape and clicks outside wait for the change too. */
    dialogState: { open, onOpenChange: (next: boolean) => !isBusy && onOpenChange(next) },
  };
}
