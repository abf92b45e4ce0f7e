import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useDebouncedValue } from "../hooks/use-debounced-value.ts";
import { queryKeys } from "../query-keys.ts";

/** The answers belong to the moment of typing; nothing but another name asks again. */
const askOnce = {
  refetchOnMount: false,
  refetchOnReconnect: false,
  refetchOnWindowFocus: false,
  // A name may be free again a moment later.
  gcTime: 0,
} as const;

const typingPauseMs = 150;

/** Follows the name that a person types for an app, and asks the host whether another one has it. */
export function useNewAppName(text: string) {
  const name = text.trim();
  const checkedName = useDebouncedValue(name, typingPauseMs);
  const check = useQuery({
    queryKey: queryKeys.appName.check({ name: checkedName }),
    queryFn: () => ipcClient.app.checkAppName({ appName: checkedName }),
    enabled: checkedName !== "",
    ...askOnce,
  });
  const { data: folderName } = useAppFolderNamePreview(checkedName);

  // Results for an earlier text say nothing about this one.
  const isSettled = checkedName === name;
  const isTaken = isSettled && check.data?.exists === true;
  return {
    name,
    isTaken,
    isChecking: check.isLoading,
    checkError: check.error,
    /** Also right after the last letter: the host refuses a name that is taken. */
    isUsable: name !== "" && !isTaken,
    /** The folder that the app would get, where it is not the name itself. */
    otherFolderName: isSettled && !isTaken && folderName !== name ? folderName : undefined,
  };
}

/** The folder that an app would get for this name. The folder of `appId` itself counts as free. */
export function useAppFolderNamePreview(name: string, appId?: number) {
  return useQuery({
    queryKey: queryKeys.appName.folderPreview({ name, appId }),
    queryFn: async () => (await ipcClient.app.previewAppFolderName({ name, appId })).folderName,
    enabled: name.trim() !== "",
    ...askOnce,
  });
}
