import { useQuery } from "@tanstack/react-query";
import type { TessorinBridgeStatus } from "#bridge/contracts/settings.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { FlagRow } from "./controls.tsx";

function tessorinBridgeStatusText(
  status: TessorinBridgeStatus | undefined,
  error: Error | null,
): string {
  if (!status) return error ? `Error: ${error.message}` : "Checking status…";
  if (status.lastError) return `Error: ${status.lastError}`;
  if (status.extensionConnected) return "Extension connected";
  return status.running ? "Waiting for the Tessorin browser extension…" : "Starting…";
}

export function TessorinBridgeSwitch() {
  const isOn = useSettings().settings?.enableBrowserTessorinBridge === true;
  const { data: status, error } = useQuery({
    queryKey: queryKeys.tessorin.status,
    queryFn: () => ipcClient.settings.getTessorinBridgeStatus(),
    enabled: isOn,
    refetchInterval: 5000,
  });
  return (
    <FlagRow
      id="enable-browser-limb-bridge"
      flag="enableBrowserTessorinBridge"
      label="Enable Tessorin MCP Bridge"
      description={
        <>
          Optional compatibility mode for the external Chrome/Tessorin extension. Studio's embedded
          browser automation is used by default and does not require this bridge.
          <p className="mt-1 text-1">
            Status: {isOn ? tessorinBridgeStatusText(status, error) : "Stopped"}
          </p>
        </>
      }
    />
  );
}
