import { useMutation, useQueryClient } from "@tanstack/react-query";
import { useAtomValue, useStore } from "jotai";
import { useEffect, useState } from "react";
import type { UncommittedFile } from "#bridge/contracts/git.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useScreenshotManager } from "../../preview/screenshot/provider.ts";
import { useVersionPreview } from "../use-version-preview.ts";
import { defaultCommitMessage } from "./default-message.ts";
import { discardChanges } from "./discard-changes.ts";
import {
  closeCommitDialogAtom,
  type CommitDialogRequest,
  commitDialogRequestAtom,
  commitMessageDraftsAtom,
  isSameRequest,
  leaveStagedDiffAtom,
  openStagedDiffAtom,
  setCommitDraftAtom,
} from "./dialog-state.ts";

export type CommitDialogModel = ReturnType<typeof useCommitDialog>;

/** The state and the actions of one commit dialog, which closes when its view goes away. */
export function useCommitDialog(request: CommitDialogRequest, files: readonly UncommittedFile[]) {
  const { t } = useTranslator("home");
  const { source, appId } = request;
  const store = useStore();
  const queryClient = useQueryClient();
  const screenshots = useScreenshotManager();
  const preview = useVersionPreview(appId);
  const isOpen = isSameRequest(useAtomValue(commitDialogRequestAtom), request);
  const draft = useAtomValue(commitMessageDraftsAtom).get(appId);
  const suggestion = useFrozenWhile(isOpen, defaultCommitMessage(files));
  const message = draft ?? suggestion;
  useEffect(
    () => () => store.set(closeCommitDialogAtom, { source, appId }),
    [store, source, appId],
  );

  const readFiles = () =>
    queryClient.refetchQueries({ queryKey: queryKeys.uncommittedFiles.byApp({ appId }) });
  const close = () => store.set(closeCommitDialogAtom, request);
  const finish = async () => {
    // Until then these files would still be offered.
    await readFiles();
    close();
    store.set(leaveStagedDiffAtom, appId);
    screenshots.requestCapture(appId, "commit");
  };
  const commit = useMutation({
    mutationFn: () =>
      ipcClient.git.commitChanges({
        appId,
        message: message.trim(),
        filesToStage: files.flatMap(({ path, oldPath }) => (oldPath ? [path, oldPath] : [path])),
      }),
    async onSuccess() {
      await finish();
      showSuccess(t("shared.versions.changesCommittedSuccessfully"));
    },
    onError: (error) =>
      showError(t("shared.versions.failedCommit", { error: errorMessage(error) })),
  });
  const discard = useMutation({
    mutationFn: () => discardChanges(appId, files),
    onSuccess: finish,
    onError: (error) =>
      showError(t("shared.versions.failedDiscardChanges", { error: errorMessage(error) })),
  });

  return {
    files,
    isOpen,
    message,
    isCommitting: commit.isPending,
    isDiscarding: discard.isPending,
    open() {
      store.set(commitDialogRequestAtom, request);
      // Only what is shown is committed, and another editor may have changed more since the last look.
      void readFiles();
    },
    /** What was typed is needed again if a commit fails. */
    close: () => (commit.isPending ? store.set(commitDialogRequestAtom, null) : close()),
    setMessage: (text: string) => store.set(setCommitDraftAtom, appId, text),
    commit: () => commit.mutate(),
    discard: () => discard.mutate(),
    /** From the open dialog, "Back" in the code view leads to it again. */
    showDiff(path: string) {
      preview.send({ type: "CLOSE" });
      store.set(openStagedDiffAtom, { path, returnTo: isOpen ? request : null });
    },
  };
}

/** The files are polled, and the message must not change while the dialog is open. */
function useFrozenWhile(isFrozen: boolean, text: string): string {
  const [frozen, setFrozen] = useState<string | null>(null);
  if (isFrozen !== (frozen !== null)) setFrozen(isFrozen ? text : null);
  return frozen ?? text;
}
