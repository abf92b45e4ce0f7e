/*
 * Shows the settings page of one provider, from the id in the route to its header, credentials and
 * models. `ProviderSettingsPage` settles the provider list first: loading, a failure or an unknown
 * id ends there, and `ProviderSetup` mounts only with a provider in hand. That component picks the
 * credentials form by provider id and, for a user who had no provider set up, adds a banner once
 * this one is. The paste highlight links the header to the key form: leaving for the website arms
 * it, and coming back shows it.
 */
import { useNavigate, useParams } from "@tanstack/react-router";
import { ArrowRight, CircleCheck } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import { candidateFromCatalogModel } from "#ui/base/data/use-language-models.ts";
import { useLanguageModelProviders } from "#ui/base/data/use-language-model-providers.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { GoBackButton } from "#ui/shared/go-back-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ProviderModelsSection } from "../models/provider-models-section.tsx";
import { useProviderModels } from "../models/use-provider-models.ts";
import { ApiKeyConfiguration } from "./api-key-configuration.tsx";
import { AzureOpenAiSettings } from "./azure-settings.tsx";
import { ProviderSettingsHeader } from "./provider-settings-header.tsx";
import { VertexSettings } from "./vertex-settings.tsx";

const gateway: LanguageModelProvider = { id: "auto", name: "Morvint Studio", type: "cloud" };

export function ProviderSettingsRoute() {
  return <ProviderSettingsPage id={useParams({ from: "/providers/$provider" }).provider} />;
}

export function ProviderSettingsPage({ id }: { id: string }) {
  const { t } = useTranslator("settings");
  const { data: providers, isLoading, error } = useLanguageModelProviders();
  if (isLoading) {
    return (
      <Page className="flex flex-col gap-4 pt-12">
        <Skeleton className="h-form w-sm" />
        <Skeleton className="w-md" />
        <Skeleton className="h-form" />
        <Skeleton className="h-xs" />
      </Page>
    );
  }
  // Comes before the lookup, as a list that failed to load would otherwise be reported as an
  // unknown provider.
  if (error) {
    return (
      <FailedPage
        title={t("providerPage.configureProvider")}
        heading={t("ai.errorLoadingProvider")}
      >
        {t("ai.couldNotLoadProvider", { message: error.message })}
      </FailedPage>
    );
  }
  const listed = providers?.find((provider) => provider.id === id);
  // For "auto" the name and type come from `gateway` and only the website from the list, so its
  // page opens even if the list has no such entry.
  const provider = id === gateway.id ? { ...gateway, websiteUrl: listed?.websiteUrl } : listed;
  if (!provider) {
    return (
      <FailedPage title={t("ai.providerNotFound")} heading={t("chat:errorBox")}>
        {t("providerPage.providerWithIdCould", { id })}
      </FailedPage>
    );
  }
  // Keyed, so that another provider starts at the top and with nothing typed or revealed.
  return <ProviderSetup key={id} provider={provider} />;
}

function ProviderSetup({ provider }: { provider: LanguageModelProvider }) {
  const { t } = useTranslator("settings");
  const { loading, error } = useSettings();
  const { isProviderSetup, isAnyProviderSetup, isSelectedModelSetup } = useLanguageModelProviders();
  const isConfigured = isProviderSetup(provider.id);
  const pasteHighlight = usePasteHighlight();
  const [isFirstProvider, setFirstProvider] = useState(false);
  // Remembers that no provider was set up at some point after loading. The live answer would not
  // do: the banner needs `isConfigured`, and by then some provider is set up. State set during a
  // render makes React render again at once, so the `!isFirstProvider` check is needed to end the
  // loop.
  if (!loading && !isFirstProvider && !isAnyProviderSetup()) setFirstProvider(true);

  // Loading and errors of the settings replace only this part; the header and the models section
  // render regardless.
  const credentials = (): ReactNode => {
    if (loading) return <Skeleton className="h-xs" />;
    if (error) {
      return (
        <Banner variant="danger" title={t("ai.errorLoadingSettings")}>
          {t("ai.couldNotLoadSettings", { message: error.message })}
        </Banner>
      );
    }
    if (provider.id === "azure") return <AzureOpenAiSettings />;
    if (provider.id === "vertex") return <VertexSettings />;
    return <ApiKeyConfiguration provider={provider} pasteHighlight={pasteHighlight} />;
  };

  return (
    <Page>
      {isFirstProvider &&
        isConfigured &&
        (isSelectedModelSetup() ? <ReadyBanner /> : <ChooseModelBanner providerId={provider.id} />)}
      <ProviderSettingsHeader
        provider={provider}
        isConfigured={isConfigured}
        isLoading={loading}
        onOpenProviderWebsite={() => !isConfigured && pasteHighlight.showOnReturn()}
      />
      {credentials()}
      {provider.type !== "local" && <ProviderModelsSection providerId={provider.id} />}
    </Page>
  );
}

/**
 * Moves from "off" to "away" when the user leaves for the website, and to "shown" at the next
 * window focus. `dismiss` leads back to "off" from either state.
 */
function usePasteHighlight() {
  const [state, setState] = useState<"off" | "away" | "shown">("off");
  useEffect(() => {
    // The listener exists only while the user is away, so focusing the window at other times shows
    // nothing. The cleanup removes it when the state changes or the page unmounts.
    if (state !== "away") return undefined;
    const onReturn = () => setState("shown");
    window.addEventListener("focus", onReturn);
    return () => window.removeEventListener("focus", onReturn);
  }, [state]);
  return {
    isShown: state === "shown",
    // From "shown" this goes back to "away", so a second visit to the website hides the highlight
    // until the next return.
    showOnReturn: () => setState("away"),
    dismiss: () => setState("off"),
  };
}

/** The selected model is one of another provider, so nothing could answer yet. */
function ChooseModelBanner({ providerId }: { providerId: string }) {
  const { t } = useTranslator("settings");
  const { data: models = [] } = useProviderModels(providerId);
  const { updateSettings } = useSettings();
  return (
    <Banner title={t("providerPage.whichModelShallAnswer")} className="mb-3">
      {models.length === 0 && t("providerPage.addUnderModels")}
      <div className="flex flex-wrap gap-2 empty:hidden">
        {models.map((model) => {
          // A click saves this model as the selected one. Once the selection counts as set up,
          // `ProviderSetup` puts `ReadyBanner` in place of this banner.
          const selectedModel = candidateFromCatalogModel(providerId, model);
          return (
            <Button
              key={model.id ?? model.apiName}
              size="sm"
              onClick={() => void updateSettings({ selectedModel })}
            >
              {model.displayName}
            </Button>
          );
        })}
      </div>
    </Banner>
  );
}

function ReadyBanner() {
  const { t } = useTranslator("settings");
  const navigate = useNavigate();
  // Sticky, so the way to the start page stays in view while the settings below it scroll.
  return (
    <Button
      className="sticky top-0 z-1 mb-3 h-auto w-full gap-2.5 border-ok-line bg-ok-wash px-3 py-2 text-left whitespace-normal"
      onClick={() => void navigate({ to: "/", search: {} })}
    >
      <CircleCheck className="text-ok icon-16" />
      <span className="flex-1">
        <span className="block font-semibold">{t("providerPage.aiAccessReady")}</span>
        <span className="font-normal">{t("providerPage.canNowStartBuilding")}</span>
      </span>
      {t("providerPage.startBuilding")}
      <ArrowRight />
    </Button>
  );
}

function FailedPage(props: { title: string; heading: string; children: ReactNode }) {
  return (
    <Page>
      <PageHeader back={<GoBackButton />} title={props.title} />
      <Banner variant="danger" title={props.heading}>
        {props.children}
      </Banner>
    </Page>
  );
}
