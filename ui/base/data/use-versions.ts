import {
  queryOptions,
  skipToken,
  useMutation,
  useQuery,
  useQueryClient,
} from "@tanstack/react-query";
import type { VersionMetadata, VersionRecord } from "#bridge/contracts/version.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

/** The history that leads to a branch, newest first; without one, to the commit that is checked out. */
export const versionsQuery = (appId: number | null, ref?: string | null) =>
  queryOptions({
    queryKey: ref
      ? queryKeys.versions.ofBranch({ appId: appId ?? 0, ref })
      : queryKeys.versions.list({ appId: appId ?? 0 }),
    queryFn:
      appId === null
        ? skipToken
        : () => ipcClient.version.listVersions({ appId, ...(ref && { ref }) }),
  });

const noVersions: readonly VersionRecord[] = [];

/** The versions of an app, or of one of its branches, and the user's two edits of one. */
export function useVersions(appId: number | null, ref?: string | null) {
  const { data, isLoading, error, refetch } = useQuery({
    ...versionsQuery(appId, ref),
    placeholderData: (versions, query) => (query?.queryKey[1] === appId ? versions : undefined),
    meta: { showErrorToast: true },
  });
  const { setVersionFavorite, setVersionNote } = ipcClient.version;
  const favorite = useVersionEdit(appId, ref, "isFavorite", setVersionFavorite);
  const note = useVersionEdit(appId, ref, "note", setVersionNote);
  return {
    versions: data ?? noVersions,
    loading: isLoading,
    error,
    refreshVersions: refetch,
    setVersionFavorite: favorite.mutateAsync,
    setVersionNote: note.mutateAsync,
  };
}

type Edit<Field extends keyof VersionMetadata> = Pick<VersionMetadata, Field> & {
  versionId: string;
};

function useVersionEdit<Field extends "isFavorite" | "note">(
  defaultAppId: number | null,
  ref: string | null | undefined,
  field: Field,
  request: (edit: NoInfer<Edit<Field>> & { appId: number }) => Promise<VersionMetadata>,
) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: async (edit: Edit<Field> & { appId?: number }) => {
      const appId = edit.appId ?? defaultAppId;
      // Not translated: no view edits a version without an app.
      if (appId === null) throw new VelkrinStudioError("App ID is null", ErrorKind.External);
      const saved = await request({ ...edit, appId });
      queryClient.setQueryData(versionsQuery(appId, ref).queryKey, (versions) =>
        versions?.map((one) => (one.oid === saved.oid ? { ...one, [field]: saved[field] } : one)),
      );
      return saved;
    },
    meta: { showErrorToast: true },
  });
}

/** The files that one commit changed, with their old and new texts; of an answer's, only its own. */
export function useVersionChanges(
  appId: number | null,
  versionId: string | null,
  requestId?: string | null,
) {
  const { data, isLoading, error } = useQuery({
    queryKey: queryKeys.versions.changes({
      appId: appId ?? 0,
      versionId: versionId ?? "",
      requestId,
    }),
    queryFn:
      appId === null || !versionId
        ? skipToken
        : () => ipcClient.version.getVersionChanges({ appId, versionId, requestId }),
    staleTime: Infinity,
  });
  return { changes: data ?? null, loading: isLoading, error };
}
