import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { withMember, withoutMember } from "#ui/base/state/collections.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";

/** The list of files does not say which are links, so an entry is asked when its menu opens. */
export function useLinks(appId: number) {
  const [linkedPaths, setLinkedPaths] = useState<ReadonlySet<string>>(new Set());
  const setLinked = (path: string, isLinked: boolean) =>
    setLinkedPaths((paths) => (isLinked ? withMember : withoutMember)(paths, path));

  const removal = useMutation({
    mutationFn: (path: string) => ipcClient.symlink.remove({ appId, path }),
    onSuccess(_result, path) {
      setLinked(path, false);
      showSuccess(`Removed link "${fileNameOf(path)}"`);
    },
    onError: (error) => showError(`Failed to remove link: ${errorMessage(error)}`),
  });

  return {
    isLinked: (path: string) => linkedPaths.has(path),
    check(path: string): void {
      ipcClient.symlink.getEntryInfo({ appId, path }).then(
        ({ isSymlink }) => setLinked(path, isSymlink),
        () => setLinked(path, false),
      );
    },
    remove: removal.mutate,
  };
}
