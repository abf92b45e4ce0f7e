/*
 * Nests the window's services around the layout, and the page inside it. The root route renders
 * this around its outlet, so the services and their state outlast a change of page.
 */
import type { ReactNode } from "react";
import { PackageManagerWarningProvider } from "#ui/shared/app-run/package-manager-warnings.ts";
import { PlanHandoffProvider } from "#ui/shared/plan-handoff/manager.ts";
import { VersionPreviewProvider } from "#ui/shared/versions/provider.ts";
import { PreviewProviders } from "#ui/shared/preview/providers.tsx";
import { FirstPromptProvider } from "#ui/shared/first-prompt/provider.tsx";
import { ImageGenerationPresentationProvider } from "#ui/shared/image-generation/presentation-provider.tsx";
import { KeptPreview } from "./chat-page/kept-preview.tsx";
import { RootLayout } from "./root-layout.tsx";

/** Gives every page the services of the window, and its frame. */
export function RootProviders({ children }: { children: ReactNode }) {
  // The order matters: the title bar, the sidebar and the layout's hooks can use the four outer
  // providers, but not the two inside `RootLayout`. `KeptPreview` is a sibling of the page, so it
  // stays mounted when the page is exchanged.
  return (
    <PackageManagerWarningProvider>
      <PreviewProviders>
        <PlanHandoffProvider>
          <VersionPreviewProvider>
            <RootLayout>
              <ImageGenerationPresentationProvider>
                <FirstPromptProvider>
                  {children}
                  <KeptPreview />
                </FirstPromptProvider>
              </ImageGenerationPresentationProvider>
            </RootLayout>
          </VersionPreviewProvider>
        </PlanHandoffProvider>
      </PreviewProviders>
    </PackageManagerWarningProvider>
  );
}
