import { useMutation } from "@tanstack/react-query";
import { useAtomValue, useStore } from "jotai";
import { useRef } from "react";
import type { VisualEditingChange } from "#bridge/contracts/visual-editing.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { usePreviewIframeSend } from "#ui/shared/preview/frame/provider.ts";
import { postToPreviewPage, usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";
import {
  discardVisualEditsAtom,
  forgetSavedVisualEditsAtom,
  pendingVisualEditsAtom,
  previewIframeElementAtom,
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

  const discard = () => {
    selection.clearAndStopPicking();
    store.set(discardVisualEditsAtom);
    sendToFrame({ type: "EDITS_ENDED" });
  };
  const save = useMutation({
    mutationFn: async ({ appId }: { appId: number; frame: HTMLIFrameElement | null }) => {
      const edits = [...store.get(pendingVisualEditsAtom).values()];
      const changes = await Promise.all(edits.map(withCurrentText));
      // What is edited from now on would go when the page shows the saved source.
      selection.clearAndStopPicking();
      await ipcClient.visualEditing.applyChanges({ appId, changes });
      return changes;
    },
    onSuccess: (saved, { appId, frame }) => {
      showSuccess(t("composer.strips.visualChangesSavedSource"));
      // By now the user may be editing another page, which the end of this one would take away.
      if (store.get(previewIframeElementAtom) === frame) discard();
      else store.set(forgetSavedVisualEditsAtom, appId, saved);
    },
    onError: (error) =>
      showError(t("composer.strips.failedSaveChanges", { error: errorMessage(error) })),
  });

  return {
    discard,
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
