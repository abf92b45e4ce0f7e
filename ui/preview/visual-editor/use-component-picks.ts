/*
 * Listens to the messages of the preview page and turns them into the shared state of the visual
 * editor. A pick joins the selected components, is analysed over IPC and, unless an old version is
 * checked out, becomes the component being edited. Static text found by the analysis makes the
 * component editable in the page, and the text messages that follow become pending edits. The hook
 * returns the latest analysis, which is null while one is running, and a function to deselect.
 */
import { useStore } from "jotai";
import { useEffect, useState } from "react";
import type { ComponentAnalysis } from "#bridge/contracts/visual-editing.ts";
import type { SelectedComponent } from "#bridge/shared/chat-turns/request.ts";
import { parseComponentId } from "#bridge/shared/preview-page/component-id.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { usePreviewIframeManager } from "#ui/shared/preview/frame/provider.ts";
import { usePostToPreviewPage, usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";
import {
  closeVisualEditorAtom,
  pendingVisualEditsAtom,
  recordVisualEditAtom,
  visualEditingComponentAtom,
  visualEditingCoordinatesAtom,
  visualEditKey,
} from "#ui/shared/preview/state.ts";
import { isVersionCheckedOut } from "#ui/shared/versions/state.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { withEntry, withoutEntry } from "#ui/base/state/collections.ts";
import { selectedComponentsAtom } from "#ui/base/state/panels.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** As many as a chat tab can remember. */
const maxSelectedComponents = 100;

/**
 * Follows what the user picks and types in the page. The app's own code can send the same messages,
 * so a pick counts only while the picker is on, and a text only for a component made editable here.
 */
export function useComponentPicks(appId: number) {
  const { t } = useTranslator("home");
  const store = useStore();
  const frames = usePreviewIframeManager();
  const post = usePostToPreviewPage();
  const { getState: getVersionPreview } = useVersionPreview(appId);
  const [analysis, setAnalysis] = useState<ComponentAnalysis | null>(null);
  // One map for the life of the hook, from component id to the fields of its edits. It is changed
  // in place, as nothing rendered depends on it.
  const [editable] = useState(() => new Map<string, ReturnType<typeof editOf>>());

  // The page lets the text be edited for as long as the editor is open, whoever closes it.
  useEffect(
    () => store.sub(visualEditingComponentAtom, () => post({ type: "cleanup-all-text-editing" })),
    [store, post],
  );

  async function analyzeSelectedComponent(component: SelectedComponent): Promise<void> {
    const { id: componentId, runtimeId } = component;
    // The toolbar needs an analysis, so it stays hidden until the new one is there and does not
    // show the previous component's tools.
    setAnalysis(null);
    const result = await ipcClient.visualEditing
      .analyzeComponent({ appId, componentId })
      .catch((error: unknown) => {
        // A failed analysis falls back to no text and no image, which still leaves the other style
        // tools usable.
        console.error("Failed to analyze component", error);
        return { isDynamic: false, hasStaticText: false, hasImage: false, mark: undefined };
      });
    // The mark is stored even if another component has been picked meanwhile, since the selection
    // outlives the editor.
    store.set(selectedComponentsAtom, (all) =>
      all.map((one) => (isSameInstance(one, component) ? { ...one, mark: result.mark } : one)),
    );
    // Compares by reference: if the user picked something else or closed the editor during the
    // wait, this answer is out of date. The selection update above makes copies but leaves the
    // object in this atom alone, so the comparison still holds.
    if (store.get(visualEditingComponentAtom) !== component) return;
    setAnalysis(result);
    if (!result.hasStaticText) return;
    // Must come before editedText, which looks the component up in this map.
    editable.set(componentId, editOf(component, result));
    // A component picked again gets its unsaved text back; without one, text is undefined.
    const text = editedText(componentId);
    post({ type: "enable-velkrin-studio-text-editing", data: { componentId, runtimeId, text } });
  }

  // Undefined both for a component that was not made editable here and for one without a pending
  // text. An emptied text is "" and counts as an edit.
  function editedText(componentId: string): string | undefined {
    const edited = editable.get(componentId);
    return edited && store.get(pendingVisualEditsAtom).get(visualEditKey(edited))?.textContent;
  }

  function recordTextEdit(componentId: string, textContent: string): void {
    const edited = editable.get(componentId);
    // Text for an unknown component is dropped.
    if (edited) store.set(recordVisualEditAtom, { ...edited, textContent });
  }

  /** Deselects every instance of a component. */
  function deselect(componentId: string): void {
    post({ type: "disable-velkrin-studio-text-editing", data: { componentId } });
    post({ type: "remove-velkrin-studio-component-overlay", componentId });
    store.set(selectedComponentsAtom, (all) => all.filter(({ id }) => id !== componentId));
    // The editor stays open if it belongs to another component.
    if (store.get(visualEditingComponentAtom)?.id === componentId) store.set(closeVisualEditorAtom);
  }

  usePreviewPageMessages({
    "velkrin-studio-component-selected"({ component: { name, ...picked }, coordinates }) {
      // Uses the picker's state at the moment the message arrives, not that of the last render.
      if (!frames.getSnapshot(appId).picking || name === undefined) return;
      const { id } = picked;
      const location = parseComponentId(id);
      if (!location) {
        console.error(`Invalid component selection id format: "${id}"`);
        return;
      }
      const component = { ...picked, name, ...location };
      // A repeated pick leaves the list untouched. With 100 components selected, a new one pushes
      // out the oldest.
      store.set(selectedComponentsAtom, (all) =>
        all.some((one) => isSameInstance(one, component))
          ? all
          : [...all, component].slice(-maxSelectedComponents),
      );
      // Runs up to its first await before the lines below set the edited component; its check
      // against that atom comes after the wait and so sees the new value. For an old version the
      // atom is not set, and the analysis ends at that check.
      void analyzeSelectedComponent(component);
      // The source of an old version is not there to be edited.
      if (isVersionCheckedOut(getVersionPreview())) return;
      if (coordinates) store.set(visualEditingCoordinatesAtom, coordinates);
      store.set(visualEditingComponentAtom, component);
    },
    "velkrin-studio-component-deselected": ({ componentId }) => deselect(componentId),
    "velkrin-studio-component-coordinates-updated": ({ coordinates }) =>
      store.set(visualEditingCoordinatesAtom, coordinates),
    "velkrin-studio-text-updated"({ componentId, text }) {
      recordTextEdit(componentId, text);
      // The text has changed the component's size.
      post({ type: "update-velkrin-studio-overlay-positions" });
    },
    "velkrin-studio-text-finalized"({ componentId, text }) {
      // This message also comes for a component that was only picked, which is no change.
      if (editedText(componentId) !== undefined) recordTextEdit(componentId, text);
    },
    "velkrin-studio-image-load-error"({ elementId }) {
      const pending = store.get(pendingVisualEditsAtom);
      // Takes the latest pending change of this component that has an image. Without one, the
      // failure does not concern an edit, and nothing is reported.
      const change = [...pending.values()].findLast(
        ({ componentId, imageSrc }) => componentId === elementId && imageSrc !== undefined,
      );
      if (!change) return;
      const key = visualEditKey(change);
      const { imageSrc: _src, imageUpload: _upload, ...rest } = change;
      showError(t("preview.visualEditor.imageFailedLoadPlease"));
      // A change that held nothing but the image is removed completely, so it does not remain as
      // an empty edit. One that also has styles or a text keeps those.
      const isEmpty = Object.keys(rest.styles).length === 0 && rest.textContent === undefined;
      store.set(
        pendingVisualEditsAtom,
        isEmpty ? withoutEntry(pending, key) : withEntry(pending, key, rest),
      );
    },
  });

  return { analysis, deselect };
}

/** The fields that name the component in each of its edits. */
export function editOf(
  { id, name, relativePath, lineNumber }: SelectedComponent,
  { mark }: ComponentAnalysis,
) {
  // The hook and the editor's panel both build these fields here, so that visualEditKey leads them
  // to the same pending edit.
  return { componentId: id, componentName: name, relativePath, lineNumber, mark };
}

function isSameInstance(one: SelectedComponent, other: SelectedComponent): boolean {
  // Runtime ids tell apart several instances of one component. If either side lacks one, the
  // component ids decide, and instances from the same place in the source count as equal.
  return one.runtimeId && other.runtimeId ? one.runtimeId === other.runtimeId : one.id === other.id;
}
