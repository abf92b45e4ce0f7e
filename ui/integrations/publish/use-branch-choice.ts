import { useMutation, useQueryClient } from "@tanstack/react-query";
import { useState } from "react";
import type { AppDetails, DatabaseBranchType } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** The branch that deployments use. A change shows at once, before the host has stored it. */
export function useBranchChoice(app: AppDetails) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const { refreshApp } = useApp(app.id);
  const [override, setOverride] = useState<DatabaseBranchType | null>();
  const store = useMutation({
    mutationFn: (branchType: DatabaseBranchType | null) =>
      ipcClient.neon.setSelectedDatabaseBranchType({ appId: app.id, branchType }),
    async onSuccess() {
      await refreshApp();
      void queryClient.invalidateQueries({
        queryKey: queryKeys.vercel.syncPreview({ appId: app.id }),
      });
    },
    onError({ message }, branchType) {
      // After a refused clear the options stay, so that the user can still pick the other one.
      if (branchType) setOverride(undefined);
      const failure = branchType ? "selectBranchError" : "clearBranchError";
      showError(`${t(`integrations.database.${failure}`)}: ${message}`);
    },
  });
  const stored = app.selectedDatabaseBranchType ?? null;
  // The app can still be the old one after its refresh. Then the panel would close for a moment,
  // and a dialog with it.
  if (override === stored && store.isSuccess) setOverride(undefined);
  return {
    choice: override === undefined ? stored : override,
    isStoring: store.isPending,
    choose: (branchType: DatabaseBranchType | null) => {
      setOverride(branchType);
      store.mutate(branchType);
    },
  };
}
