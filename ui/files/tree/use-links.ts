/*
 * Tracks which paths of an app are known to be symbolic links, and removes links. A check asks
 * about one path and records the answer, which isLinked then reads without waiting; a path counts
 * as no link until an answer says otherwise. A successful removal also takes the path out of the
 * set.
 */
import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { withMember, withoutMember } from "#ui/base/state/collections.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** The list of files does not say which are links, so an entry is asked when its menu opens. */
export function useLinks(appId: number) {
  const { t } = useTranslator("home");
  const [linkedPaths, setLinkedPaths] = useState<ReadonlySet<string>>(new Set());
  // Several checks may be answered in any order, so each change builds on the latest set instead
  // of the one from its render.
  const setLinked = (path: string, isLinked: boolean) =>
    setLinkedPaths((paths) => (isLinked ? withMember : withoutMember)(paths, path));

  const removal = useMutation({
    mutationFn: (path: string) => ipcClient.symlink.remove({ appId, path }),
    onSuccess(_result, path) {
      setLinked(path, false);
      showSuccess(t("files.tree.removedLink", { path: fileNameOf(path) }));
    },
    onError: (error) => showError(t("files.tree.failedRemoveLink", { error: errorMessage(error) })),
  });

  return {
    isLinked: (path: string) => linkedPaths.has(path),
    check(path: string): void {
      // A failed check clears the path, so an earlier answer does not linger.
      ipcClient.symlink.getEntryInfo({ appId, path }).then(
        ({ isSymlink }) => setLinked(path, isSymlink),
        () => setLinked(path, false),
      );
    },
    remove: removal.mutate,
  };
}
