import { skipToken, useQuery } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import type { SqlPlace } from "#bridge/shared/data-return.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";

interface SqlWarnings {
  changesSchema?: boolean;
  deletesData?: boolean;
  /** Where it changes a database in a way that no undo takes back. */
  lastingAt?: SqlPlace | null;
}

/** What there is to know of an answer's SQL, once the host has read it; the turn is that of the answer. */
export function useSqlWarnings(sql: string, requestId?: string | null): SqlWarnings {
  const appId = useAtomValue(selectedAppIdAtom);
  const { data = {} } = useQuery({
    queryKey: queryKeys.apps.sqlWarnings({ appId: appId ?? 0, sql, requestId }),
    queryFn:
      sql === "" || appId === null
        ? skipToken
        : () => ipcClient.proposal.describeSql({ sql, appId, requestId }),
    staleTime: Infinity,
  });
  return data;
}
