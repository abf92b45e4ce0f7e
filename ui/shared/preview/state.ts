import { atom } from "jotai";
import type { VisualEditingChange } from "#bridge/contracts/visual-editing.ts";
import type { SelectedComponent } from "#bridge/shared/chat-turns/request.ts";
import type { ComponentBox } from "#bridge/shared/preview-page/messages.ts";
import { withEntry } from "#ui/base/state/collections.ts";

/** The frame that shows the selected app, while there is one. */
export const previewIframeElementAtom = atom<HTMLIFrameElement | null>(null);

/** The component that is open in the visual editor, and where the page shows it. */
export const visualEditingComponentAtom = atom<SelectedComponent | null>(null);
export const visualEditingCoordinatesAtom = atom<ComponentBox | null>(null);

/** What the visual editor changed in the page and is not in the source yet, by component id. */
export const pendingVisualEditsAtom = atom<ReadonlyMap<string, VisualEditingChange>>(new Map());

/** The screenshot that the user is drawing on. */
export const annotatorScreenshotAtom = atom<string | null>(null);

/** A field that the edit names replaces the earlier one, also with `undefined`. */
export type VisualEdit = Omit<VisualEditingChange, "styles"> & Partial<VisualEditingChange>;

function mergeVisualEditingChange(
  previous: VisualEditingChange | undefined,
  edit: VisualEdit,
): VisualEditingChange {
  return { ...previous, ...edit, styles: edit.styles ?? previous?.styles ?? {} };
}

export const recordVisualEditAtom = atom(null, (get, set, edit: VisualEdit) => {
  const pending = get(pendingVisualEditsAtom);
  const change = mergeVisualEditingChange(pending.get(edit.componentId), edit);
  set(pendingVisualEditsAtom, withEntry(pending, edit.componentId, change));
});

export const closeVisualEditorAtom = atom(null, (_get, set) => {
  set(visualEditingComponentAtom, null);
  set(visualEditingCoordinatesAtom, null);
});

/** For when the page that showed the edits goes away. */
export const discardVisualEditsAtom = atom(null, (get, set) => {
  set(closeVisualEditorAtom);
  if (get(pendingVisualEditsAtom).size > 0) set(pendingVisualEditsAtom, new Map());
});
