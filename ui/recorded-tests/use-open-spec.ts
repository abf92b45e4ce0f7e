import { useStore } from "jotai";
import { leaveStagedDiffAtom } from "#ui/shared/versions/commit/dialog-state.ts";
import {
  selectedCodeFileAtom,
  showCodeLineAtom,
  showPreviewModeAtom,
} from "#ui/base/state/panels.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";

/** Returns a function that shows a spec of the selected app in the code editor. */
export function useOpenSpec(): (path: string, line?: number) => void {
  const store = useStore();
  return (path, line) => {
    const appId = store.get(selectedAppIdAtom);
    store.set(leaveStagedDiffAtom, appId);
    if (line === undefined) store.set(selectedCodeFileAtom, { path });
    else store.set(showCodeLineAtom, { appId, path, line });
    store.set(showPreviewModeAtom, "code");
  };
}
