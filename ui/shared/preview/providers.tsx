import type { ReactNode } from "react";
import { AppRunRemoteProvider } from "../app-run/provider.ts";
import { PreviewIframeProvider } from "./frame/provider.ts";
import { ScreenshotProvider } from "./screenshot/provider.ts";

/** Gives views the runs of apps, their preview frames and their screenshots. */
export function PreviewProviders({ children }: { children: ReactNode }) {
  return (
    <AppRunRemoteProvider>
      <PreviewIframeProvider>
        <ScreenshotProvider>{children}</ScreenshotProvider>
      </PreviewIframeProvider>
    </AppRunRemoteProvider>
  );
}
