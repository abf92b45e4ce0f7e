/*
 * Shows the top of a provider's page: its name, whether it is set up, a free tier note and a
 * button to the provider's website. While settings load, the status says so and the note and
 * button are left out, so nothing claims that setup is missing before that is known. Clicking the
 * button opens the website and tells the page, which decides what happens when the user comes
 * back.
 */
import { ExternalLink, KeyRound } from "lucide-react";
import { useRef, useState } from "react";
import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Dot } from "#ui/kit/dot.tsx";
import { PageHeader } from "#ui/kit/page.tsx";
import { Status } from "#ui/kit/status.tsx";
import { GoBackButton } from "#ui/shared/go-back-button.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { Hint } from "./hint.tsx";

interface ProviderSettingsHeaderProps {
  provider: LanguageModelProvider;
  isConfigured: boolean;
  isLoading: boolean;
  onOpenProviderWebsite: () => void;
}

export function ProviderSettingsHeader(props: ProviderSettingsHeaderProps) {
  const { t } = useTranslator("settings");
  const { provider, isConfigured, isLoading } = props;
  const status = (
    <span className={cn("flex items-center gap-1", isConfigured ? "text-ok" : "text-warn")}>
      <Dot variant={isConfigured ? "ok" : "warn"} />
      {isConfigured ? t("ai.setupComplete") : t("ai.notSetup")}
    </span>
  );
  return (
    <div className="mb-6">
      <PageHeader
        back={<GoBackButton />}
        title={t("ai.configureProvider", { name: provider.name })}
        status={isLoading ? <Status variant="busy">{t("common:loading")}</Status> : status}
        className="mb-0"
      />
      {!isLoading && provider.hasFreeTier && (
        <p className="mt-2 flex items-center gap-2 text-small text-2">
          <Badge variant="line">{t("providerPage.freeTierAvailable")}</Badge>
          {t("providerPage.freeTiersTypicallyAllow")}
        </p>
      )}
      {!isLoading && provider.websiteUrl && <WebsiteButton {...props} url={provider.websiteUrl} />}
    </div>
  );
}

function WebsiteButton({
  provider,
  isConfigured,
  onOpenProviderWebsite,
  url,
}: ProviderSettingsHeaderProps & { url: string }) {
  const { t } = useTranslator("settings");
  const button = useRef<HTMLButtonElement>(null);
  // Lives as long as this button is mounted, so a dismissed hint does not come back on a later
  // render. Setting up the provider closes the hint too, since `open` needs both conditions.
  const [isHintDismissed, setHintDismissed] = useState(false);
  return (
    <>
      <Button
        ref={button}
        size="lg"
        className="mt-4 w-full"
        onClick={() => {
          // Not awaited: the page is told right away, whether or not the website opens, and a
          // failed call ends in `showError`.
          ipcClient.system.openExternalUrl(url).catch(showError);
          onOpenProviderWebsite();
        }}
      >
        <KeyRound />
        {isConfigured ? t("ai.manageApiKeys") : t("ai.setupApiKey")}
        <ExternalLink />
      </Button>
      <Hint
        anchor={button}
        open={!isConfigured && !isHintDismissed}
        onDismiss={() => setHintDismissed(true)}
      >
        {t("ai.createApiKey", { name: provider.name })}
      </Hint>
    </>
  );
}
