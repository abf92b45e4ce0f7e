import { Cloud, LogOut } from "lucide-react";
import type { MobileHostStatus } from "#bridge/contracts/morvint.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { cn } from "#ui/kit/cn.ts";
import { useHostAction } from "./use-mobile-host.ts";

export function AccountCard({ status }: { status: MobileHostStatus }) {
  const logout = useHostAction(() => ipcClient.morvint.logout(), {
    success: "This host has logged out of its Morvint account.",
    failure: "Logout failed",
  });
  const facts = [
    { name: "Host Device Name:", value: status.deviceName },
    { name: "Device ID:", value: status.deviceId, isCode: true },
    { name: "Cloud Endpoint:", value: status.cloudUrl, isCode: true },
    { name: "Account:", value: status.accountEmail || "Active Morvint Account" },
  ];
  return (
    <Card className="flex flex-col gap-3 p-3">
      <div className="flex items-center gap-2.5">
        <Cloud className="size-4 shrink-0 text-2" />
        <div className="min-w-0 flex-1">
          <h4 className="font-medium">Connected to Morvint Cloud</h4>
          <p className="text-small text-2">
            Your desktop host is active and authenticated under your account.
          </p>
        </div>
        <Button variant="danger-line" busy={logout.isPending} onClick={logout.run}>
          <LogOut />
          Log Out
        </Button>
      </div>
      <dl className="grid grid-cols-2 gap-x-6 gap-y-2 border-t pt-3">
        {facts.map(({ name, value, isCode }) => (
          <div key={name}>
            <dt className="text-small text-2">{name}</dt>
            <dd className={cn("wrap-anywhere", isCode && "font-mono text-code")}>{value}</dd>
          </div>
        ))}
      </dl>
    </Card>
  );
}
