/*
 * Shows the account that the host is logged in to as a list of names and values, with a button
 * that logs it out. Everything shown comes from the `status` the parent passes in. A successful
 * logout invalidates the queries under `queryKeys.morvint.all`, and the parent decides from the
 * fresh status whether this card stays.
 */
import { Cloud, LogOut } from "lucide-react";
import type { MobileHostStatus } from "#bridge/contracts/morvint.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { cn } from "#ui/kit/cn.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useHostAction } from "./use-mobile-host.ts";

export function AccountCard({ status }: { status: MobileHostStatus }) {
  const { t } = useTranslator("settings");
  // The click sends the request at once, without a question first. The button stays busy until the
  // request and the refetch after it are done.
  const logout = useHostAction(() => ipcClient.morvint.logout(), {
    success: t("mobileHost.hostLoggedOutMorvint"),
    failure: t("mobileHost.logoutFailed"),
  });
  // Each translated name is also the React key of its entry, so no two may be equal. `isCode` sets
  // a value in the mono font. The account uses `||`, so an empty email gives way to the general
  // text just as a missing one does.
  const facts = [
    { name: t("mobileHost.hostDeviceName"), value: status.deviceName },
    { name: t("mobileHost.deviceId"), value: status.deviceId, isCode: true },
    { name: t("mobileHost.cloudEndpoint"), value: status.cloudUrl, isCode: true },
    {
      name: t("mobileHost.account"),
      value: status.accountEmail || t("mobileHost.activeMorvintAccount"),
    },
  ];
  return (
    <Card className="flex flex-col gap-3 p-3">
      <div className="flex items-center gap-2.5">
        <Cloud className="size-4 shrink-0 text-2" />
        <div className="min-w-0 flex-1">
          <h4 className="font-medium">{t("mobileHost.connectedMorvintCloud")}</h4>
          <p className="text-small text-2">{t("mobileHost.desktopHostActiveAuthenticated")}</p>
        </div>
        <Button variant="danger-line" busy={logout.isPending} onClick={logout.run}>
          <LogOut />
          {t("mobileHost.logOut")}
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
