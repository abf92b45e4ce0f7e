/*
 * Offers one button for iOS and one for Android, each of which syncs the app's Capacitor project
 * and then opens it in the platform's tool. What differs between the platforms is held in a table,
 * including the name of the request that opens the project, so a single component serves both.
 * Each button has its own phase, mutation and error dialog, and a failure on one leaves the other
 * as it is.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { Copy, Smartphone, TabletSmartphone } from "lucide-react";
import { useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { OptionButton } from "#ui/kit/option-button.tsx";
import { useCopy } from "#ui/kit/use-copy.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { helpServices } from "#ui/base/help-services.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { OutputBox } from "../output-box.tsx";
import { IntegrationCard } from "../integration-card.tsx";

// Not translated: names of products.
const platforms = [
  {
    id: "ios",
    name: "iOS",
    tool: "Xcode",
    icon: <Smartphone />,
    request: "openIos",
  },
  {
    id: "android",
    name: "Android",
    tool: "Android Studio",
    icon: <TabletSmartphone />,
    request: "openAndroid",
  },
] as const;

/** Builds the app's mobile projects and opens them. Shown only for an app that uses Capacitor. */
export function CapacitorPanel({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  // The upgrades panel invalidates this same key after the Capacitor upgrade, which makes this
  // card appear without a reload.
  const { data: isCapacitor } = useQuery({
    queryKey: queryKeys.appUpgrades.isCapacitor({ appId }),
    queryFn: () => ipcClient.capacitor.isCapacitor({ appId }),
  });
  // Also true while the answer is loading or when the check failed without earlier data, so the
  // card stays hidden until a yes is known.
  if (!isCapacitor) return null;
  const { documentation } = helpServices;
  return (
    <IntegrationCard
      title={t("integrations.upgrades.mobileDevelopment")}
      description={t("integrations.upgrades.syncOpenCapacitorMobile")}
      actions={
        documentation && (
          <Button
            variant="ghost"
            size="sm"
            onClick={() => openExternalUrl(`${documentation}/guides/mobile-app#troubleshooting`)}
          >
            {t("integrations.upgrades.needHelp")}
          </Button>
        )
      }
    >
      <div className="grid grid-cols-2 gap-2">
        {platforms.map((platform) => (
          <PlatformButton key={platform.name} appId={appId} platform={platform} />
        ))}
      </div>
    </IntegrationCard>
  );
}

function PlatformButton({
  appId,
  platform,
}: {
  appId: number;
  /**
   * The table is `as const`, so `request` has the type of the two literal names and can index
   * `ipcClient.capacitor` with type checking. As a plain string it couldn't.
   */
  platform: (typeof platforms)[number];
}) {
  const { t } = useTranslator("home");
  const { id, name, tool, icon, request } = platform;
  // The mutation only knows that it is pending. This state adds which of its two steps is running,
  // for the button's text.
  const [phase, setPhase] = useState<"idle" | "syncing" | "opening">("idle");
  // Kept apart from `run.error`, so closing the dialog doesn't clear the message it shows.
  const [isErrorOpen, setErrorOpen] = useState(false);
  const { copy } = useCopy(undefined, () =>
    showSuccess(t("integrations.upgrades.errorDetailsCopiedClipboard")),
  );
  // The steps run strictly in order, and a failed sync skips the opening. For iOS the calls are
  // `syncCapacitor` with `ios`, then `openIos`.
  const run = useMutation({
    async mutationFn() {
      setPhase("syncing");
      await ipcClient.capacitor.syncCapacitor({ appId, platform: id });
      setPhase("opening");
      await ipcClient.capacitor[request]({ appId });
    },
    onSuccess: () => showSuccess(t("integrations.upgrades.syncedOpenedProjectIn", { name, tool })),
    onError: () => setErrorOpen(true),
    // Runs after success and failure alike. Without it a failed run would leave the button busy
    // for good.
    onSettled: () => setPhase("idle"),
  });
  // Builds the texts for all three phases and picks the current one, so a new phase needs an entry
  // here too.
  const { title, detail } = {
    idle: { title: t("integrations.upgrades.syncOpen", { name }), detail: tool },
    syncing: {
      title: t("integrations.upgrades.syncing"),
      detail: t("integrations.upgrades.buildingApp"),
    },
    opening: {
      title: t("integrations.upgrades.opening"),
      detail: t("integrations.upgrades.launching", { tool }),
    },
  }[phase];
  // The dialog's content is written even while it is closed, so there must be a text when no run
  // has failed.
  const message = run.error?.message ?? "";

  return (
    <>
      <OptionButton icon={icon} title={title} busy={phase !== "idle"} onClick={() => run.mutate()}>
        {detail}
      </OptionButton>
      <Dialog
        open={isErrorOpen}
        onOpenChange={setErrorOpen}
        size="lg"
        title={
          <span className="text-danger">
            {t("integrations.upgrades.failedSyncOpenProject", { name })}
          </span>
        }
        description={t("integrations.upgrades.errorOccurredWhileRunning")}
        footer={
          <>
            <Button onClick={() => copy(message)}>
              <Copy />
              {t("integrations.upgrades.copyError")}
            </Button>
            <Button variant="ink" onClick={() => setErrorOpen(false)}>
              {t("common:close")}
            </Button>
          </>
        }
      >
        <OutputBox>{message}</OutputBox>
      </Dialog>
    </>
  );
}
