import { useMutation, useQuery } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { missedPort } from "#bridge/shared/machines/app-run.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { usePreviewConsoleEntries } from "#ui/shared/app-run/state-hooks.ts";
import { useRunApp } from "#ui/shared/app-run/use-run-app.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** For an app that runs: a part of it, such as its API, may lack its port and have ended. */
export function PartPortConflict({ appId }: { appId: number }) {
  const entries = usePreviewConsoleEntries(appId);
  const missed = entries.findLast(({ message }) => message.includes(missedPort));
  return <PortConflict key={missed?.timestamp} appId={appId} />;
}

/** Says who holds the port that an app needs, and ends that if it is another app. */
export function PortConflict({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const { restartApp } = useRunApp();
  const { data: conflict } = useQuery({
    queryKey: queryKeys.apps.portConflict({ appId }),
    queryFn: () => ipcClient.app.findPortConflict({ appId }),
    staleTime: 0,
    gcTime: 0,
  });
  const change = useMutation({
    mutationFn: async (holder: number) => {
      await ipcClient.app.stopApp({ appId: holder });
      await restartApp({ appId });
    },
  });
  if (!conflict) return null;
  const { port, holder } = conflict;
  return (
    <Strip>
      <p className="min-w-0 grow basis-xs">
        {holder
          ? t("preview.errors.portHeldByApp", { port, name: holder.name })
          : t("preview.errors.portHeldByOther", { port })}
      </p>
      {holder && (
        <Button size="sm" busy={change.isPending} onClick={() => change.mutate(holder.appId)}>
          {t("preview.errors.stopHolder", { name: holder.name })}
        </Button>
      )}
    </Strip>
  );
}

/** Without it, the app would seem to have lost what the user has entered. */
export function MovedAddress() {
  const { t } = useTranslator("home");
  return (
    <Strip>
      <p>{t("preview.errors.addressTaken")}</p>
    </Strip>
  );
}

function Strip({ children }: { children: ReactNode }) {
  return (
    <div
      role="status"
      className="flex shrink-0 flex-wrap items-center gap-2 border-t border-warn-line bg-warn-wash py-2 pr-2 pl-3"
    >
      {children}
    </div>
  );
}
