import { useStore } from "jotai";
import { leaveStagedDiffAtom } from "#ui/shared/versions/commit/dialog-state.ts";
import { previewModeAtom, selectedCodeFileAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";

/** Returns a function that shows a spec of the selected app in the code editor. */
export function useOpenSpec(): (path: string, line?: number) => void {
  const store = useStore();
  return (path, line) => {
    store.set(leaveStagedDiffAtom, store.get(selectedAppIdAtom));
    store.set(selectedCodeFileAtom, { path, line });
    store.set(previewModeAtom, "code");
  };
}
