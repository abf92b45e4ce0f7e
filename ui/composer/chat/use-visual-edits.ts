import { useMutation } from "@tanstack/react-query";
import { useAtomValue, useStore } from "jotai";
import { useRef } from "react";
import type { VisualEditingChange } from "#bridge/contracts/visual-editing.ts";
import { truncateCodePoints } from "#bridge/shared/app-names.ts";
import type { SelectedComponent } from "#bridge/shared/chat-turns/request.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { usePreviewIframeSend } from "#ui/shared/preview/frame/provider.ts";
import { postToPreviewPage, usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";
import {
  forgetSavedVisualEditsAtom,
  pendingVisualEditsAtom,
  previewIframeElementAtom,
  visualEditKey,
} from "#ui/shared/preview/state.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { usePreviewSelection } from "./use-preview-selection.ts";

/** Saves what the visual editor changed to the selected app's source files, or discards it. */
export function useVisualEdits() {
  const { t } = useTranslator("chat");
  const store = useStore();
  const selection = usePreviewSelection();
  const sendToFrame = usePreviewIframeSend(useAtomValue(selectedAppIdAtom));
  const withCurrentText = useCurrentText();

  const end = (left: readonly VisualEditingChange[]) => {
    selection.clearAndStopPicking();
    store.set(pendingVisualEditsAtom, new Map(left.map((edit) => [visualEditKey(edit), edit])));
    sendToFrame({ type: "EDITS_ENDED" });
  };
  const save = useMutation({
    // The save of the bar and that of a prompt would each find the other's edits.
    scope: { id: "visual-edits" },
    mutationFn: async ({ appId }: { appId: number; frame: HTMLIFrameElement | null }) => {
      const edits = [...store.get(pendingVisualEditsAtom).values()];
      const changes = await Promise.all(edits.map(withCurrentText));
      // What is edited from now on would go when the page shows the saved source.
      selection.clearAndStopPicking();
      const misplaced = await ipcClient.visualEditing.applyChanges({ appId, changes });
      return {
        saved: changes.filter((_, index) => !misplaced.includes(index)),
        left: changes.filter((_, index) => misplaced.includes(index)),
      };
    },
    onSuccess: ({ saved, left }, { appId, frame }) => {
      if (left.length > 0) {
        // They find their place again when the user undoes what the model did.
        const components = left.map((edit) => `<${edit.componentName}> (${edit.relativePath})`);
        showError(t("composer.strips.editedCodeChanged", { components: components.join(", ") }));
      }
      if (saved.length === 0) return;
      if (left.length === 0) showSuccess(t("composer.strips.visualChangesSavedSource"));
      // By now the user may be editing another page, which the end of this one would take away.
      if (store.get(previewIframeElementAtom) === frame) end(left);
      else store.set(forgetSavedVisualEditsAtom, appId, saved);
    },
    onError: (error) =>
      showError(t("composer.strips.failedSaveChanges", { error: errorMessage(error) })),
  });

  return {
    /** The text of a picked component is from before its edit. */
    withEditedText(component: SelectedComponent): SelectedComponent {
      const edits = [...store.get(pendingVisualEditsAtom).values()];
      const text = edits.findLast(({ componentId }) => componentId === component.id)?.textContent;
      return text === undefined ? component : { ...component, text: truncateCodePoints(text, 100) };
    },
    discard: () => end([]),
    isSaving: save.isPending,
    /** Resolves also when it fails, which the user is told. */
    async save(): Promise<void> {
      const appId = store.get(selectedAppIdAtom);
      if (appId === null || store.get(pendingVisualEditsAtom).size === 0) return;
      const frame = store.get(previewIframeElementAtom);
      await save.mutateAsync({ appId, frame }).catch(() => {});
    },
  };
}

/** A page that hangs or reloads never answers. */
const answerTimeoutMs = 2000;

/** Returns a function that brings an edited text up to date with what the page shows. */
function useCurrentText() {
  const store = useStore();
  const waiting = useRef(new Map<string, (text: string | null) => void>());
  usePreviewPageMessages({
    "velkrin-studio-text-content-response": ({ componentId, text, isEditing }) =>
      waiting.current.get(componentId)?.(isEditing ? text : null),
  });

  return async (edit: VisualEditingChange): Promise<VisualEditingChange> => {
    const frame = store.get(previewIframeElementAtom);
    // The page's text must not replace the content of a component that was only restyled.
    if (!frame || edit.textContent === undefined) return edit;
    const { componentId } = edit;
    const answer = Promise.withResolvers<string | null>();
    const timer = setTimeout(() => answer.resolve(null), answerTimeoutMs);
    waiting.current.set(componentId, answer.resolve);
    postToPreviewPage(frame, { type: "get-velkrin-studio-text-content", data: { componentId } });
    const text = await answer.promise;
    clearTimeout(timer);
    return { ...edit, textContent: text ?? edit.textContent };
  };
}
