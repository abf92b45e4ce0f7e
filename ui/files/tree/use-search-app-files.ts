import { useQuery } from "@tanstack/react-query";
import type { FileSearchHit } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useDebouncedValue } from "#ui/base/hooks/use-debounced-value.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

const typingPauseMs = 250;

/** The host gives one snippet for each matching line. */
export const matchCountOf = ({ snippets }: FileSearchHit): number => snippets?.length ?? 0;

const mostMatchesFirst = (hits: FileSearchHit[]) =>
  hits.toSorted((a, b) => matchCountOf(b) - matchCountOf(a) || a.path.localeCompare(b.path));

export type FileSearch = ReturnType<typeof useSearchAppFiles>;

/** Searches the contents of an app's files once the user pauses. */
export function useSearchAppFiles(appId: number, text: string) {
  const query = useDebouncedValue(text, typingPauseMs).trim();
  const isActive = query !== "";
  const { data, isLoading, error } = useQuery({
    queryKey: queryKeys.appFiles.search({ appId, query }),
    queryFn: () => ipcClient.app.searchAppFiles({ appId, query }),
    select: mostMatchesFirst,
    enabled: isActive,
    // Other programs change files too.
    staleTime: 0,
  });
  return { isActive, results: data ?? [], loading: isLoading, error };
}
