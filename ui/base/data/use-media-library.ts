import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import type { AppMedia } from "#bridge/contracts/media.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";
import { useSettings } from "./use-settings.ts";
import { showSuccess } from "../toasts/toasts.tsx";
import { phrase } from "../translations/translator.ts";

const noMedia: readonly AppMedia[] = [];
const freshForMs = 10_000;

export type MediaLibrary = ReturnType<typeof useMediaLibrary>;

/** The media files of all apps. Its changes show their outcome as a toast. */
export function useMediaLibrary({ enabled = true } = {}) {
  const { settings } = useSettings();
  const { data, isLoading, error, refetch } = useQuery({
    queryKey: queryKeys.media.all,
    queryFn: () => ipcClient.media.listAllMedia(),
    staleTime: settings?.isTestMode ? 0 : freshForMs,
    enabled,
  });
  const rename = useMediaChange("home:base.media.renamed", ipcClient.media.renameMediaFile);
  const remove = useMediaChange("home:base.media.deleted", ipcClient.media.deleteMediaFile);
  const move = useMediaChange("home:base.media.moved", ipcClient.media.moveMediaFile);
  return {
    mediaApps: data?.apps ?? noMedia,
    isLoading,
    error,
    refetch,
    renameMediaFile: rename.mutate,
    deleteMediaFile: remove.mutate,
    moveMediaFile: move.mutate,
    isMutatingMedia: rename.isPending || remove.isPending || move.isPending,
  };
}

function useMediaChange<Input extends { fileName: string }>(
  message: `home:base.media.${"renamed" | "deleted" | "moved"}`,
  change: (input: Input) => Promise<void>,
) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (input: Input) => change(input),
    onSuccess: (_, { fileName }) => {
      void queryClient.invalidateQueries({ queryKey: queryKeys.media.all });
      showSuccess(phrase(message, { fileName }));
    },
    meta: { showErrorToast: true },
  });
}
