/*
 * Keeps three things in step when the picked components change: the selection atom, the visual
 * editor and the overlays in the preview page. State is read and written through the store at call
 * time, so calling these functions needs no render in between.
 */
import { useAtomValue, useStore } from "jotai";
import { usePreviewIframeSend } from "#ui/shared/preview/frame/provider.ts";
import { usePostToPreviewPage } from "#ui/shared/preview/page-messages.ts";
import { closeVisualEditorAtom } from "#ui/shared/preview/state.ts";
import { selectedComponentsAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";

/** Changes the picked components together with their marks in the preview. */
export function usePreviewSelection() {
  const store = useStore();
  const send = usePreviewIframeSend(useAtomValue(selectedAppIdAtom));
  const post = usePostToPreviewPage();

  const clear = () => {
    store.set(selectedComponentsAtom, []);
    store.set(closeVisualEditorAtom);
    post({ type: "clear-velkrin-studio-component-overlays" });
  };

  return {
    clear,
    clearAndStopPicking() {
      clear();
      send({ type: "PICKER_DEACTIVATED" });
    },
    // An index past the end gives no id: the list keeps its content, the editor still closes and
    // nothing is posted. `toSpliced` copies, so the atom gets a new array.
    deselect(index: number) {
      const components = store.get(selectedComponentsAtom);
      const componentId = components[index]?.id;
      store.set(selectedComponentsAtom, components.toSpliced(index, 1));
      store.set(closeVisualEditorAtom);
      if (componentId) post({ type: "remove-velkrin-studio-component-overlay", componentId });
    },
    /** Marks the components again after the selection was replaced. */
    showInPreview() {
      send({ type: "SELECTION_RESTORE_QUEUED" });
    },
  };
}
