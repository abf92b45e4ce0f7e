/*
 * A switch for the bridge, with a live status line in its description. While the setting is on, a
 * query asks for the status every five seconds and a helper turns the answer into one phrase.
 * While it is off, the query is disabled and the line says that the bridge is stopped.
 */
import { useQuery } from "@tanstack/react-query";
import type { TessorinBridgeStatus } from "#bridge/contracts/settings.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { FlagRow } from "./controls.tsx";

function tessorinBridgeStatusText(
  status: TessorinBridgeStatus | undefined,
  error: Error | null,
): Phrase {
  // A query error is told only while no status has ever arrived. Later failures leave the last
  // data in place, so the older status goes on showing.
  if (!status)
    return error
      ? phrase("settings:rows.error", { message: error.message })
      : phrase("settings:rows.checkingStatus");
  // The order matters: an error that the bridge reports hides a live connection.
  if (status.lastError) return phrase("settings:rows.error", { message: status.lastError });
  if (status.extensionConnected) return phrase("settings:rows.extensionConnected");
  return status.running
    ? phrase("settings:rows.waitingTessorinBrowserExtension")
    : phrase("settings:rows.starting");
}

export function TessorinBridgeSwitch() {
  const { t } = useTranslator("settings");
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
      label={t("rows.enableTessorinMcpBridge")}
      description={
        <>
          {t("rows.optionalCompatibilityModeExternal")}
          <p className="mt-1 text-1">
            {t("rows.bridgeStatus", {
              status: isOn
                ? tessorinBridgeStatusText(status, error)
                : phrase("settings:rows.bridgeStopped"),
            })}
          </p>
        </>
      }
    />
  );
}
