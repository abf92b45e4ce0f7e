import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

const noThumbnails: ReadonlyMap<number, string | null> = new Map();

/** The newest picture of each app, by its id. */
export function useAppThumbnails(ids: readonly number[]): ReadonlyMap<number, string | null> {
  // Sorted, so that the same apps share one answer.
  const appIds = ids.toSorted((a, b) => a - b);
  const { data } = useQuery({
    queryKey: [...queryKeys.apps.thumbnails, appIds],
    queryFn: async () => {
      const { thumbnails } = await ipcClient.app.listAppThumbnails({ appIds });
      return new Map(thumbnails.map(({ appId, thumbnailUrl }) => [appId, thumbnailUrl]));
    },
    enabled: appIds.length > 0,
  });
  return data ?? noThumbnails;
}
