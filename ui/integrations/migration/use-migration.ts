import {
  type MutationState,
  type QueryClient,
  skipToken,
  useMutation,
  useMutationState,
  useQuery,
  useQueryClient,
} from "@tanstack/react-query";
import { useEffect, useRef } from "react";
import type { migrationContracts } from "#bridge/contracts/migration.ts";
import type { ContractOutput } from "#bridge/shared/contract.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";

type Result = ContractOutput<typeof migrationContracts.migrate>;
type Migration = MutationState<
  Result,
  Error,
  /** The id of its plan. */
  string
>;

const resultShownMs = 5000;

/**
 * The app's latest migration to production. It may take minutes, in which the user looks at something else, so
 * its end tells of itself, and a failure also waits for him.
 */
export function useMigration(appId: number) {
  const queryClient = useQueryClient();
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  // What asks the user to do more stays until the next one. The success may not be true for as long.
  const { data: remainder } = useQuery<Pick<Result, "isBehind" | "notes">>({
    queryKey: queryKeys.migration.remainder({ appId }),
    queryFn: skipToken,
    gcTime: Infinity,
  });
  const mutationKey = queryKeys.migration.run({ appId });
  const { mutate } = useMutation({
    mutationKey,
    gcTime: Infinity,
    mutationFn: (migrationId: string) => ipcClient.migration.migrate({ appId, migrationId }),
    onSuccess({ isBehind, notes }, migrationId) {
      queryClient.setQueryData(queryKeys.migration.remainder({ appId }), { isBehind, notes });
      setTimeout(() => forget(queryClient, appId, migrationId), resultShownMs);
      if (!isShown.current && !isBehind) showSuccess(phrase("home:integrations.migration.success"));
    },
    onError(error) {
      if (!isShown.current) showError(error.message);
    },
  });
  const migrations = useMutationState({
    filters: { mutationKey },
    select: ({ state }) => state as Migration,
  });
  return {
    latest: migrations.at(-1),
    remainder,
    mutate,
    forget() {
      forget(queryClient, appId);
      queryClient.setQueryData(queryKeys.migration.remainder({ appId }), {});
    },
  };
}

function forget(queryClient: QueryClient, appId: number, migrationId?: string): void {
  const cache = queryClient.getMutationCache();
  for (const one of cache.findAll({ mutationKey: queryKeys.migration.run({ appId }) }))
    if (migrationId === undefined || one.state.variables === migrationId) cache.remove(one);
}
