import type { SessionDebugBundle } from "#bridge/contracts/debug-bundle.ts";
import { DetailsSection } from "./details-section.tsx";

/** Everything that an upload would send, for the user to look through. */
export function BundleReview({ bundle }: { bundle: SessionDebugBundle }) {
  const { system } = bundle;
  return (
    <>
      <DetailsSection title="Chat Messages" mono={false}>
        {bundle.chat.messages.map(({ id, role, content }) => (
          <p key={id} className="mb-2 last:mb-0">
            <b className="font-semibold">{role === "user" ? "You: " : "Assistant: "}</b>
            {content}
          </p>
        ))}
      </DetailsSection>
      <DetailsSection title="Codebase Snapshot">{bundle.codebase}</DetailsSection>
      <DetailsSection title="Logs">{bundle.logs}</DetailsSection>
      {bundle.updaterLogs && (
        <DetailsSection title="Auto-Updater Logs">{bundle.updaterLogs}</DetailsSection>
      )}
      <DetailsSection title="System Information" mono={false}>
        {[
          `Morvint Studio Version: ${system.velkrinStudioVersion}`,
          `Platform: ${system.platform}`,
          `Architecture: ${system.architecture}`,
          `Node Version: ${system.nodeVersion || "Not available"}`,
        ].join("\n")}
      </DetailsSection>
      <DetailsSection title="Settings" data={bundle.settings} />
      <DetailsSection title="App Metadata" data={bundle.app} />
      <DetailsSection title="Custom Providers & Models" data={bundle.providers} />
      <DetailsSection title="MCP Servers" data={bundle.mcpServers} />
      {bundle.memoryDiagnostics && (
        <DetailsSection title="Memory Diagnostics" data={bundle.memoryDiagnostics} />
      )}
    </>
  );
}
