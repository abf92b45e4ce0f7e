import type { ReactNode } from "react";
import { PackageManagerWarningProvider } from "#ui/machines/package-manager-warnings.ts";
import { PlanHandoffProvider } from "#ui/machines/plan-handoff.ts";
import { VersionPreviewProvider } from "#ui/shared/versions/provider.ts";
import { PreviewProviders } from "#ui/shared/preview/providers.tsx";
import { FirstPromptProvider } from "#ui/shared/first-prompt/provider.tsx";
import { ImageGenerationProvider } from "#ui/shared/image-generation/use-image-generation.ts";
import { RootLayout } from "./root-layout.tsx";

/** Gives every page the services of the window, and its frame. */
export function RootProviders({ children }: { children: ReactNode }) {
  return (
    <PackageManagerWarningProvider>
      <PreviewProviders>
        <PlanHandoffProvider>
          <VersionPreviewProvider>
            <RootLayout>
              <ImageGenerationProvider>
                <FirstPromptProvider>{children}</FirstPromptProvider>
              </ImageGenerationProvider>
            </RootLayout>
          </VersionPreviewProvider>
        </PlanHandoffProvider>
      </PreviewProviders>
    </PackageManagerWarningProvider>
  );
}
