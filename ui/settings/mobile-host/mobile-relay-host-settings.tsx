import { ShieldCheck } from "lucide-react";
import type { MobileHostStatus } from "#bridge/contracts/morvint.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { AccountCard } from "./account-card.tsx";
import { LoginRow } from "./login-row.tsx";
import { PairedDevices } from "./paired-devices.tsx";
import { useHostAction, useMobileHostStatus } from "./use-mobile-host.ts";

export function MobileRelayHostSettings() {
  const { data: status, isPending } = useMobileHostStatus();
  if (isPending) {
    return (
      <Status variant="busy" className="py-3">
        Loading Morvint Host status...
      </Status>
    );
  }
  return (
    <div className="flex flex-col gap-3 py-3">
      <div className="flex flex-wrap items-center gap-x-6 gap-y-2">
        <div className="min-w-xs flex-1">
          <div className="flex items-center gap-2">
            <h3 className="font-medium">Morvint Cloud Relay Host</h3>
            <Badge variant="ok">
              <ShieldCheck />
              Zero-Knowledge E2EE
            </Badge>
          </div>
          <p className="text-small text-2">
            {status?.isRelayConnected
              ? "Active Morvint Desktop Host. Relays encrypted prompts from your authorized devices."
              : "Relays encrypted prompts from your authorized devices."}
          </p>
        </div>
        {status?.enrolled && <RelayControl isConnected={status.isRelayConnected} />}
      </div>
      {status?.lastError && <Banner variant="warn">{status.lastError}</Banner>}
      {status && <Enrolment status={status} />}
    </div>
  );
}

function Enrolment({ status }: { status: MobileHostStatus }) {
  if (status.enrolled) {
    return (
      <>
        <AccountCard status={status} />
        <PairedDevices />
      </>
    );
  }
  if (status.cloudUrl) return <LoginRow />;
  return (
    <Banner title="No Morvint Cloud address is set">
      Nothing connects. To pair a phone, start Morvint Studio with MORVINT_CLOUD_URL.
    </Banner>
  );
}

function RelayControl({ isConnected }: { isConnected: boolean }) {
  const connect = useHostAction(() => ipcClient.morvint.connectRelay(), {
    success: "Connected to Morvint relay.",
    failure: "Connection failed",
  });
  const disconnect = useHostAction(() => ipcClient.morvint.disconnectRelay(), {
    success: "Disconnected from Morvint relay.",
    failure: "Could not disconnect",
  });
  const { run, isPending } = isConnected ? disconnect : connect;
  return (
    <div className="flex items-center gap-2">
      <Badge variant={isConnected ? "ok" : "warn"}>
        {isConnected ? "Relay Connected" : "Relay Disconnected"}
      </Badge>
      <Button variant={isConnected ? "line" : "ink"} busy={isPending} onClick={run}>
        {isConnected ? "Disconnect" : "Connect"}
      </Button>
    </div>
  );
}
