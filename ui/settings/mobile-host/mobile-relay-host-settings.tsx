/*
 * Shows the relay host's settings, all chosen from one polled status. That status is read at the
 * top and passed down: the header takes the connection from it, the banner the last error, and the
 * body one of three states. The buttons below don't change it themselves; their actions invalidate
 * the query, and the next answer redraws the whole section.
 */
import { ShieldCheck } from "lucide-react";
import type { MobileHostStatus } from "#bridge/contracts/morvint.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { AccountCard } from "./account-card.tsx";
import { LoginRow } from "./login-row.tsx";
import { PairedDevices } from "./paired-devices.tsx";
import { useHostAction, useMobileHostStatus } from "./use-mobile-host.ts";

export function MobileRelayHostSettings() {
  const { t } = useTranslator("settings");
  // `isPending` ends with the first answer or the first final failure. After a failure `status` is
  // undefined, so only the header remains, with the text for a host that isn't connected. A later
  // failed refetch keeps the last status on screen.
  const { data: status, isPending } = useMobileHostStatus();
  if (isPending) {
    return (
      <Status variant="busy" className="py-3">
        {t("mobileHost.loadingMorvintHostStatus")}
      </Status>
    );
  }
  return (
    <div className="flex flex-col gap-3 py-3">
      <div className="flex flex-wrap items-center gap-x-6 gap-y-2">
        <div className="min-w-xs flex-1">
          <div className="flex items-center gap-2">
            <h3 className="font-medium">{t("mobileHost.morvintCloudRelayHost")}</h3>
            <Badge variant="ok">
              <ShieldCheck />
              {t("mobileHost.zeroKnowledgeE2ee")}
            </Badge>
          </div>
          <p className="text-small text-2">
            {status?.isRelayConnected
              ? t("mobileHost.activeMorvintDesktopHost")
              : t("mobileHost.relaysEncryptedPromptsFrom")}
          </p>
        </div>
        {status?.enrolled && <RelayControl isConnected={status.isRelayConnected} />}
      </div>
      {status?.lastError && <Banner variant="warn">{status.lastError}</Banner>}
      {status && <Enrolment status={status} />}
    </div>
  );
}

/**
 * The order of the checks matters: an enrolled host shows its account and devices even if its
 * address is empty. Without enrolment, an address leads to the login, and no address to the
 * banner, as there is nothing to log in to.
 */
function Enrolment({ status }: { status: MobileHostStatus }) {
  const { t } = useTranslator("settings");
  if (status.enrolled) {
    return (
      <>
        <AccountCard status={status} />
        <PairedDevices />
      </>
    );
  }
  // The error itself is in the banner of the parent. The row needs to know of it only to stop
  // saying that it waits for the browser.
  if (status.cloudUrl) return <LoginRow hasFailed={status.lastError !== null} />;
  return (
    <Banner title={t("mobileHost.noMorvintCloudAddress")}>
      {t("mobileHost.nothingConnectsPairPhone")}
    </Banner>
  );
}

/**
 * Both actions are set up on every render, because hooks can't depend on a condition.
 * `isConnected` then picks the one that the button runs.
 */
function RelayControl({ isConnected }: { isConnected: boolean }) {
  const { t } = useTranslator("settings");
  const connect = useHostAction(() => ipcClient.morvint.connectRelay(), {
    success: t("mobileHost.connectedMorvintRelay"),
    failure: t("mobileHost.connectionFailed"),
  });
  const disconnect = useHostAction(() => ipcClient.morvint.disconnectRelay(), {
    success: t("mobileHost.disconnectedFromMorvintRelay"),
    failure: t("mobileHost.couldNotDisconnect"),
  });
  // `isPending` belongs to the picked action alone. If a poll reports the connection while
  // `connect` is still pending, the button turns into the one for disconnecting and is no longer
  // busy.
  const { run, isPending } = isConnected ? disconnect : connect;
  return (
    <div className="flex items-center gap-2">
      <Badge variant={isConnected ? "ok" : "warn"}>
        {isConnected ? t("mobileHost.relayConnected") : t("mobileHost.relayDisconnected")}
      </Badge>
      <Button variant={isConnected ? "line" : "ink"} busy={isPending} onClick={run}>
        {isConnected ? t("mobileHost.disconnect") : t("mobileHost.connect")}
      </Button>
    </div>
  );
}
