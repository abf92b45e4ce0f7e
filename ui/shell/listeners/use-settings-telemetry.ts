import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useAppVersion } from "#ui/base/data/use-app-version.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { useSystemPlatform } from "#ui/base/data/use-system-platform.ts";
import { getTelemetry, mirrorTelemetryConsent } from "#ui/base/telemetry/telemetry.ts";

/** Whether this page has reported the settings that it started with. */
let isInitialLoadSent = false;

/** Keeps telemetry in step with the user's consent, and reports once that the page has loaded. */
export function useSettingsTelemetry(): void {
  const { settings } = useSettings();
  const version = useAppVersion();
  const platform = useSystemPlatform();
  const context = useQuery({
    queryKey: queryKeys.system.initialLoadTelemetryContext,
    queryFn: () => ipcClient.system.getInitialLoadTelemetryContext(),
    staleTime: Infinity,
  });
  const isReady = settings && version && !platform.isPending && context.isSuccess;

  useEffect(() => {
    if (settings) mirrorTelemetryConsent(settings);
  }, [settings]);

  useEffect(() => {
    if (!isReady || isInitialLoadSent) return;
    isInitialLoadSent = true;
    if (platform.error) console.warn("Failed to get system platform for telemetry", platform.error);
    getTelemetry().capture("app:initial-load");
  }, [isReady, platform.error]);
}
