/*
 * Creates the screenshot manager for the views below the provider and hands it to them through a
 * hook. It takes the frame manager from the preview frame's provider, which therefore has to stand
 * further out.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useMemo } from "react";
import { createManagerProvider } from "#ui/machines/manager-provider.tsx";
import { useEntityDeletedHandler } from "#ui/base/services/entity-disposal.tsx";
import { usePreviewIframeManager } from "../frame/provider.ts";
import { ScreenshotManager } from "./manager.ts";

const screenshot = createManagerProvider<ScreenshotManager>({
  // Not translated: for the log.
  name: "Screenshot",
  useOwnedManager: () => {
    const frames = usePreviewIframeManager();
    const queryClient = useQueryClient();
    // Kept across renders, because the manager holds the state of captures under way.
    return useMemo(() => new ScreenshotManager({ frames, queryClient }), [frames, queryClient]);
  },
  useOnMount: (manager) => useEntityDeletedHandler("app", manager.disposeKey),
});

export const ScreenshotProvider = screenshot.Provider;
export const useScreenshotManager = screenshot.useManager;
