import { atom, type ExtractAtomValue } from "jotai";
import { appFieldName } from "#bridge/contracts/chat.ts";
import type { VisualEditingChange } from "#bridge/contracts/visual-editing.ts";
import type { SelectedComponent } from "#bridge/shared/chat-turns/request.ts";
import type { ComponentBox } from "#bridge/shared/preview-page/messages.ts";
import { deepEqual } from "#bridge/shared/state/transition.ts";
import { begunAtom, begunFieldAtom } from "#ui/base/state/begun.ts";
import { withEntry } from "#ui/base/state/collections.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";

/** The frame that shows the selected app, while there is one. */
export const previewIframeElementAtom = atom<HTMLIFrameElement | null>(null);

/** The selected app has a new page, of which nothing can be seen yet. */
export const isPreviewPageLoadingAtom = atom(false);

/** The app whose server was last started again for a file that was moved, until its page finds all. */
export const appRestartedForFileAtom = atom<number | null>(null);

/** Whether the user chooses from what the app had stored at other times. */
export const areEarlierEntriesOpenAtom = atom(false);

/** The component that is open in the visual editor, and where the page shows it. */
export const visualEditingComponentAtom = atom<SelectedComponent | null>(null);
export const visualEditingCoordinatesAtom = atom<ComponentBox | null>(null);

type VisualEdits = ReadonlyMap<string, VisualEditingChange>;
type EditedElement = Pick<VisualEditingChange, "componentId" | "mark">;
/** Once the code has changed, another element may stand in the place that the component's id names. */
export const visualEditKey = ({ componentId, mark }: EditedElement): string =>
  `${componentId} ${mark?.code ?? ""}`;
const noEdits: VisualEdits = new Map();

/** Each has a field of its own: with a photo in one, it would take long to keep them all at each key. */
const editFieldPrefix = "visual-edit ";

function findEdits(begun: ExtractAtomValue<typeof begunAtom>, appId: number | null): VisualEdits {
  const end = appFieldName("", appId ?? 0);
  const edits = [...begun].flatMap(([field, entries]) =>
    field.startsWith(editFieldPrefix) && field.endsWith(end)
      ? ((entries.get(null) as VisualEditingChange | undefined) ?? [])
      : [],
  );
  return edits.length > 0 ? new Map(edits.map((edit) => [visualEditKey(edit), edit])) : noEdits;
}

const setEditsOfAppAtom = atom(null, (get, set, appId: number | null, edits: VisualEdits) => {
  for (const key of new Set([...findEdits(get(begunAtom), appId).keys(), ...edits.keys()])) {
    const field = appFieldName(editFieldPrefix + key, appId ?? 0);
    set(begunFieldAtom<VisualEditingChange>(field), edits.get(key));
  }
});

/**
 * What the visual editor changed in the selected app and is not in the source yet, by `visualEditKey`.
 * It outlives the page, which goes with each answer, and the window.
 */
export const pendingVisualEditsAtom = atom(
  (get) => findEdits(get(begunAtom), get(selectedAppIdAtom)),
  (get, set, edits: VisualEdits) => set(setEditsOfAppAtom, get(selectedAppIdAtom), edits),
);

/** What the user is drawing on, and where in it begins what he saw of the page. */
export interface PageScreenshot {
  url: string;
  viewTop: number;
}
export const annotatorScreenshotAtom = atom<PageScreenshot | null>(null);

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
  const key = visualEditKey(edit);
  const change = mergeVisualEditingChange(pending.get(key), edit);
  set(pendingVisualEditsAtom, withEntry(pending, key, change));
});

export const closeVisualEditorAtom = atom(null, (_get, set) => {
  set(visualEditingComponentAtom, null);
  set(visualEditingCoordinatesAtom, null);
});

/** Takes away what was saved, but not what the user has changed since. */
export const forgetSavedVisualEditsAtom = atom(
  null,
  (get, set, appId: number, saved: readonly VisualEditingChange[]) => {
    const edits = [...findEdits(get(begunAtom), appId)];
    const left = edits.filter(([, edit]) => !saved.some((change) => deepEqual(change, edit)));
    set(setEditsOfAppAtom, appId, new Map(left));
  },
);
