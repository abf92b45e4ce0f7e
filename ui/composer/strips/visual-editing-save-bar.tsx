import { useMutation } from "@tanstack/react-query";
import { useAtomValue, useStore } from "jotai";
import { Paintbrush } from "lucide-react";
import { useRef } from "react";
import type { VisualEditingChange } from "#bridge/contracts/visual-editing.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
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
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { usePreviewSelection } from "../chat/use-preview-selection.ts";

/** Saves what the visual editor changed to the app's source files, or discards it. */
export function VisualEditingSaveBar() {
  const edits = useAtomValue(pendingVisualEditsAtom);
  const appId = useAtomValue(selectedAppIdAtom);
  return edits.size > 0 && appId !== null && <SaveBar appId={appId} edits={[...edits.values()]} />;
}

function SaveBar({ appId, edits }: { appId: number; edits: VisualEditingChange[] }) {
  const { t } = useTranslator("chat");
  const store = useStore();
  const selection = usePreviewSelection();
  const sendToFrame = usePreviewIframeSend(appId);
  const withCurrentText = useCurrentText();

  const reset = () => {
    selection.clearAndStopPicking();
    store.set(discardVisualEditsAtom);
    sendToFrame({ type: "EDITS_ENDED" });
  };
  const save = useMutation({
    mutationFn: async (_frame: HTMLIFrameElement | null) => {
      const changes = await Promise.all(edits.map(withCurrentText));
      // What is edited from now on would go when the page shows the saved source.
      selection.clearAndStopPicking();
      await ipcClient.visualEditing.applyChanges({ appId, changes });
      return changes;
    },
    onSuccess: (saved, frame) => {
      showSuccess(t("composer.strips.visualChangesSavedSource"));
      // By now the user may be editing another page, which the end of this one would take away.
      if (store.get(previewIframeElementAtom) === frame) reset();
      else store.set(forgetSavedVisualEditsAtom, appId, saved);
    },
    onError: (error) =>
      showError(t("composer.strips.failedSaveChanges", { error: errorMessage(error) })),
  });

  return (
    <div className="flex flex-wrap items-center gap-2 py-1.5 pr-2 pl-3 text-small icon-14">
      <Paintbrush className="text-2" />
      <span className="grow">
        {richText(t("composer.strips.componentsModified", { count: edits.length }), {
          b: <b className="font-semibold" />,
        })}
      </span>
      <span className="flex gap-2">
        <Button
          size="sm"
          variant="ink"
          busy={save.isPending}
          onClick={() => save.mutate(store.get(previewIframeElementAtom))}
        >
          {save.isPending ? t("common:saving") : t("composer.strips.saveChanges")}
        </Button>
        {/* This comes under the mouse when the strip below goes, as by a double click on its last component. */}
        <Button size="sm" disabled={save.isPending} onClick={onFirstClick(reset)}>
          {t("composer.strips.discard")}
        </Button>
      </span>
    </div>
  );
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
