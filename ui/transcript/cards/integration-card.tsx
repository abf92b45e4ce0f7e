/*
 * Leads the user from choosing a database provider to continuing the chat once it is set up. The
 * card moves between three views: the choice, a hint to finish the setup in the side panel, and
 * the connected project. The pending request comes from useIntegrationContinue, and its id is the
 * key under which the chosen provider is stored for other parts of the interface. Without a
 * pending request the choice is only displayed.
 */
import { useAtomValue, useStore } from "jotai";
import { ArrowLeft, CircleCheck, Database, ExternalLink } from "lucide-react";
import { useState } from "react";
import { isSupportedFrameworkApp } from "#bridge/shared/supported-framework.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { RadioGroup } from "#ui/kit/radio-group.tsx";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import { useIntegrationContinue } from "#ui/shared/use-integration-continue.ts";
import { useNeonConnection } from "#ui/base/data/use-neon-connection.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { buildSettings } from "#ui/base/build-settings.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { withEntry, withoutEntry } from "#ui/base/state/collections.ts";
import {
  type DatabaseProvider,
  integrationProviderChoiceAtom,
} from "#ui/base/state/integrations.ts";
import { showPreviewModeAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { CardInput } from "./frame/card-input.ts";
import { ToolCardLines, ToolCardNote, ToolCardTitle } from "./frame/card-texts.tsx";
import { ToolCard, ToolCardBadge, ToolCardBody, ToolCardHeader } from "./frame/tool-card.tsx";

const texts = "integrations.databaseSetup";
/**
 * The order matters: the first one offered is preselected, so "supabase" is the default when both
 * are open.
 */
const providers: readonly DatabaseProvider[] = ["supabase", "neon"];

function offeredProviders(
  requested: DatabaseProvider | undefined,
  supportsNeon: boolean,
): readonly DatabaseProvider[] {
  // Comes before the requested provider is looked at: a request for "neon" in an app that does not
  // support it still offers "supabase" alone.
  if (!supportsNeon) return ["supabase"];
  return requested ? [requested] : providers;
}

/** Asks which database the app gets, leads to its setup, and reports it once it is connected. */
export function AddIntegrationCard({ properties, content }: CardInput) {
  const { t } = useTranslator("home");
  const store = useStore();
  const { app } = useApp(useAtomValue(selectedAppIdAtom));
  const integration = useIntegrationContinue();
  const { pendingIntegration: request, completedProvider } = integration;
  const [localChoice, setLocalChoice] = useState<DatabaseProvider>();
  const [isConfiguring, setConfiguring] = useState(false);
  // Stands after the hooks above, so they run in the same order on every render. A pending request
  // wins over an earlier completion, so the card asks again instead of reporting the old one.
  if (completedProvider && !request) return <ConnectedCard provider={completedProvider} />;

  // The attribute is free text, so it counts only if it names a known provider; otherwise the
  // provider of the pending request is used, if it has one.
  const requested = providers.find((one) => one === properties.provider) ?? request?.provider;
  const offered = offeredProviders(requested, isSupportedFrameworkApp(app ?? {}));
  // The user's choice holds only while it is still offered. With "neon" chosen and the offer
  // shrunk to "supabase", the lookup fails and the selection falls to "supabase". The last
  // fallback satisfies the type, since no offer is empty.
  const selection = offered.find((one) => one === localChoice) ?? offered[0] ?? "supabase";

  // Stores the selection under the request's id, switches the preview to its "configure" mode and
  // then changes the card's own view. The stored value is the effective selection, so a user who
  // touched nothing still passes on the default.
  const configure = (requestId: string) => {
    store.set(integrationProviderChoiceAtom, (choices) => withEntry(choices, requestId, selection));
    store.set(showPreviewModeAtom, "configure");
    setConfiguring(true);
  };
  // Takes back the stored choice and the local one, so the selection returns to the first provider
  // offered. The preview mode stays as it is.
  const goBack = (requestId: string) => {
    store.set(integrationProviderChoiceAtom, (choices) => withoutEntry(choices, requestId));
    setLocalChoice(undefined);
    setConfiguring(false);
  };

  // The hint view needs both the flag and a request; if the request goes away, the card falls back
  // to the choice even though the flag is still set. The choice can be changed only with a request
  // and more than one provider offered. "Continue" stays disabled until the integration hook
  // allows it.
  return (
    <ToolCard>
      <ToolCardHeader icon={<Database />}>
        <ToolCardBadge>{t(`${texts}.badge`)}</ToolCardBadge>
        <ToolCardTitle>{t(`${texts}.chooseProvider`)}</ToolCardTitle>
      </ToolCardHeader>
      <ToolCardBody>
        <ToolCardNote className="px-1">{content}</ToolCardNote>
        {request && isConfiguring ? (
          <>
            <Banner title={t(`${texts}.configureInPanelTitle`)}>
              {t(`${texts}.configureInPanelDescription`, {
                provider: t(`${texts}.providers.${selection}.name`),
              })}
            </Banner>
            <div className="flex justify-end gap-2">
              <Button onClick={() => goBack(request.requestId)}>
                <ArrowLeft />
                {t(`${texts}.back`)}
              </Button>
              <Button
                variant="ask"
                disabled={!integration.canContinue}
                busy={integration.isSubmitting}
                data-testid="integration-chat-continue-button"
                onClick={() => void integration.handleContinue()}
              >
                {t(integration.isSubmitting ? `${texts}.continuing` : `${texts}.continue`)}
              </Button>
            </div>
          </>
        ) : (
          <>
            <ProviderChoice
              offered={offered}
              value={selection}
              onChange={request && offered.length > 1 ? setLocalChoice : undefined}
            />
            {request && (
              <Button
                variant="ask"
                className="self-end"
                onClick={() => configure(request.requestId)}
              >
                {t(`${texts}.next`)}
              </Button>
            )}
          </>
        )}
      </ToolCardBody>
    </ToolCard>
  );
}

interface ProviderChoiceProps {
  offered: readonly DatabaseProvider[];
  value: DatabaseProvider;
  /** Without it there is nothing to choose. */
  onChange?: (provider: DatabaseProvider) => void;
}

/**
 * Two grids with equal rows stand side by side, and both map over the same list, which keeps each
 * link level with its option. Without onChange the options are disabled, but the links still work.
 */
function ProviderChoice({ offered, value, onChange }: ProviderChoiceProps) {
  const { t } = useTranslator("home");
  const nameOf = (provider: DatabaseProvider) => t(`${texts}.providers.${provider}.name`);
  // The links stand beside the options, so that using one does not choose it.
  return (
    <div className="flex gap-2 pl-1.5">
      <RadioGroup
        aria-label={t(`${texts}.chooseProvider`)}
        value={value}
        disabled={!onChange}
        onValueChange={(provider) => onChange?.(provider)}
        className="grid flex-1 auto-rows-fr"
        options={offered.map((provider) => ({
          value: provider,
          label: nameOf(provider),
          description: t(`${texts}.providers.${provider}.description`),
        }))}
      />
      <div className="grid auto-rows-fr gap-2">
        {offered.map((provider) => (
          <IconButton
            key={provider}
            size="sm"
            label={t("chat:transcript.cards.visitWebsite", { provider: nameOf(provider) })}
            onClick={() => openExternalUrl(buildSettings.providerSites[provider])}
          >
            <ExternalLink />
          </IconButton>
        ))}
      </div>
    </div>
  );
}

/**
 * Shown only once a provider is complete and no request is pending. The project is read from the
 * app and the Neon connection, not from the tag, so the card shows their present values.
 */
function ConnectedCard({ provider }: { provider: DatabaseProvider }) {
  const { t } = useTranslator("home");
  const appId = useAtomValue(selectedAppIdAtom);
  const { app } = useApp(appId);
  const neon = useNeonConnection(appId);
  const names = { provider: t(`${texts}.providers.${provider}.name`) };
  // Prefers the project's name and falls back to its id when the name is null or undefined. If
  // neither is there, a dash is shown below.
  const project =
    provider === "supabase"
      ? (app?.supabaseProjectName ?? app?.supabaseProjectId)
      : (neon.projectInfo?.projectName ?? app?.neonProjectId);
  // Only Neon has a placeholder while its branches load; until then the name may be missing and
  // the bare id would show first.
  return (
    <ToolCard accentColor="green">
      <ToolCardHeader icon={<CircleCheck />}>
        <ToolCardBadge>{t(`${texts}.integrationComplete`)}</ToolCardBadge>
        <ToolCardTitle>{t(`${texts}.completeDescription`, names)}</ToolCardTitle>
      </ToolCardHeader>
      <ToolCardLines>
        <div className="flex flex-wrap items-center gap-1 text-small text-2">
          {t(`${texts}.connectedToProject`, names)}
          {provider === "neon" && neon.isLoadingBranches ? (
            <Skeleton className="w-thumb-md" />
          ) : (
            <code className="rounded-1 bg-ok-wash px-1 text-ok">{project || "—"}</code>
          )}
        </div>
      </ToolCardLines>
    </ToolCard>
  );
}
