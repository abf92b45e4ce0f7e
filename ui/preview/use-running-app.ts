import { useEffect, useEffectEvent, useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useAppRunRemoteManager } from "#ui/shared/app-run/provider.ts";
import { catchAppRunFailure, useRunApp } from "#ui/shared/app-run/use-run-app.ts";

/**
 * Tells the host which app is on screen, and starts that app once Node.js is known. If it has stopped
 * while its page was out of sight, as by a move of its folder, it starts again.
 */
export function useRunningApp(
  appId: number | null,
  nodeVersion: string | null | undefined,
  isShown: boolean,
) {
  const runs = useAppRunRemoteManager();
  const { runApp, loading } = useRunApp(appId);
  const start = useEffectEvent(runApp);
  const [startedAppId, setStartedAppId] = useState<number | null>(null);

  useEffect(() => {
    let isCurrent = true;
    const run = async () => {
      await notifyPreviewAppSelection(appId);
      if (!isCurrent || appId === null || !nodeVersion) return;
      console.debug("Running app (will start if not already running)", appId);
      try {
        await start(appId);
      } finally {
        if (isCurrent) setStartedAppId(appId);
      }
    };
    catchAppRunFailure("start", run());
    return () => {
      isCurrent = false;
      setStartedAppId(null);
      void notifyPreviewAppSelection(null);
    };
  }, [appId, nodeVersion]);

  const startAgain = useEffectEvent(() => {
    if (appId === null || startedAppId !== appId) return;
    if (runs.getSnapshot(appId).capabilities.canStart) catchAppRunFailure("start", runApp(appId));
  });
  useEffect(() => {
    if (isShown) startAgain();
  }, [isShown]);

  // An app that has yet to start would look stopped.
  return { loading: loading || startedAppId !== appId };
}

async function notifyPreviewAppSelection(appId: number | null): Promise<void> {
  try {
    await ipcClient.app.selectAppForPreview({ appId });
  } catch (error) {
    console.error("Failed to notify app selection:", error);
  }
}
