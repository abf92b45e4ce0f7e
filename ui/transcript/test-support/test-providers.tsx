/*
 * Wraps a view in the providers it expects from a window, with the test chat's machine host as the
 * connection. Snapshots that a test publishes on the chat enter the tree through that connection.
 */
import type { ReactNode } from "react";
import { ChatStreamProvider } from "#ui/shared/chat-stream/provider.ts";
import { PackageManagerWarningProvider } from "#ui/shared/app-run/package-manager-warnings.ts";
import { PlanHandoffProvider } from "#ui/shared/plan-handoff/manager.ts";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { PreviewProviders } from "#ui/shared/preview/providers.tsx";
import { VersionPreviewProvider } from "#ui/shared/versions/provider.ts";
import { EntityDisposalProvider } from "#ui/base/services/entity-disposal.tsx";
import type { TestChat } from "./test-chat.ts";

/** The machines that the transcript follows, as a window provides them. */
export function TestProviders({ chat, children }: { chat: TestChat; children: ReactNode }) {
  // A provider can read context only from those around it. Keep the remote machine provider
  // outside the stream, preview, handoff and version providers, so that the connection is within
  // their reach.
  return (
    <EntityDisposalProvider>
      <RemoteMachineProvider connection={chat.machines}>
        <ChatStreamProvider>
          <PackageManagerWarningProvider>
            <PreviewProviders>
              <PlanHandoffProvider>
                <VersionPreviewProvider>{children}</VersionPreviewProvider>
              </PlanHandoffProvider>
            </PreviewProviders>
          </PackageManagerWarningProvider>
        </ChatStreamProvider>
      </RemoteMachineProvider>
    </EntityDisposalProvider>
  );
}
