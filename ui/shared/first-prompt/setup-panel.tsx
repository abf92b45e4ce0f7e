/*
 * Offers the ways to connect an AI provider, in a dialog, in a panel and as a single button for
 * OpenRouter. Dialog and panel share one list: models of local servers that are running, then the
 * online providers. A local model is selected on the spot by saving it in the settings, whereas
 * the other options lead to the page where the provider is set up. Nothing here sends the waiting
 * prompt; the first-prompt flow does so once it sees a usable model.
 */
import { useNavigate } from "@tanstack/react-router";
import { Check, ChevronRight, Gift, KeyRound } from "lucide-react";
import { type ReactNode, type Ref, useRef } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Dialog, type DialogProps } from "#ui/kit/dialog.tsx";
import { Tile } from "#ui/kit/tile.tsx";
import { useLanguageModelProviders } from "#ui/base/data/use-language-model-providers.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { SettingsSectionId } from "#ui/base/settings-page/sections.ts";
import { useScrollToSetting } from "#ui/base/settings-page/use-scroll-to-setting.ts";
import { getTelemetry } from "#ui/base/telemetry/telemetry.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { ProviderIcon } from "../models/provider-icon.tsx";
import { useRunningLocalServers } from "../models/use-local-models.ts";
import { useFirstPromptStatus } from "./use-first-prompt.ts";

/**
 * Only the key is fixed here. The text is looked up during rendering, as `t` comes from a hook.
 */
const whyAi = phrase("home:shared.firstPrompt.velkrinstudioUsesAiBuild");

/** Opened by the first-prompt flow, also for a user who has a provider already. */
export function AiSetupDialog(props: Pick<DialogProps, "open" | "onOpenChange">) {
  const { t } = useTranslator("home");
  const isSetUp = useLanguageModelProviders().isAnyProviderSetup();
  const { hasArmedPayload } = useFirstPromptStatus();
  // Goes to the Google button, which has the focus at opening even if local models are listed
  // above it.
  const firstOption = useRef<HTMLButtonElement>(null);
  const savedNote = (
    <span className="flex items-center gap-1.5 icon-14">
      <Check className="shrink-0 text-ok" />
      {t("shared.firstPrompt.promptSavedItllSend")}
    </span>
  );
  // Seen only while no provider is set up. With a waiting prompt it promises that the prompt will
  // be sent, otherwise it says why AI is needed.
  const invitation = hasArmedPayload ? savedNote : t(whyAi);
  return (
    <Dialog
      {...props}
      size="lg"
      initialFocus={firstOption}
      title={
        isSetUp
          ? t("shared.firstPrompt.manageAiSetup")
          : t("shared.firstPrompt.youreAlmostReadyBuild")
      }
      description={isSetUp ? t("shared.firstPrompt.changeHowVelkrinstudioAccesses") : invitation}
    >
      <ProviderOptions
        firstOption={firstOption}
        // A prompt that waits for the first provider goes out by itself, which closes the dialog, too.
        onLocalModelChosen={() => {
          // With a provider already there, or no prompt waiting, the flow does not go on by
          // itself, so the dialog has to be closed here. In the remaining case closing would do
          // harm: it counts as a dismissed setup, and the prompt would not be sent.
          if (isSetUp || !hasArmedPayload) props.onOpenChange?.(false);
        }}
      />
    </Dialog>
  );
}

/** For the foot of a chat, while no provider is set up. */
export function AiProviderSetupPanel() {
  const { t } = useTranslator("home");
  const { isAnyProviderSetup, isLoading } = useLanguageModelProviders();
  // While the list loads, the plain heading stands in, so that a user who has a provider does not
  // see the setup panel flash up.
  if (isLoading || isAnyProviderSetup())
    return <h2 className="py-6 text-center text-display">{t("setup.buildNewApp")}</h2>;
  return (
    <Card className="mb-4 p-4">
      <h2 className="text-title">{t("shared.firstPrompt.connectAiStartBuilding")}</h2>
      <p className="mb-3 text-2">{t(whyAi)}</p>
      <ProviderOptions />
    </Card>
  );
}

/** For the foot of a chat whose free model lacks its OpenRouter key. */
export function OpenRouterSetupButton({ className }: { className?: string }) {
  const { t } = useTranslator("home");
  const setUp = useSetUpProvider();
  return (
    <ProviderOptionRow
      label={t("shared.firstPrompt.setupOpenrouterApiKey")}
      icon={<ProviderIcon brand="openrouter" />}
      chip={
        <>
          <Gift />
          {t("shared.firstPrompt.freeModelsAvailable")}
        </>
      }
      onClick={() => setUp("openrouter")}
      className={cn("mt-2", className)}
    />
  );
}

/**
 * Gives the click handler shared by the list and the single button. Navigation and scrolling are
 * not awaited.
 */
function useSetUpProvider() {
  const navigate = useNavigate();
  const scrollToSetting = useScrollToSetting({ behavior: "smooth" });
  return (provider: "google" | "openrouter" | "other") => {
    // The choice becomes part of the event's name, as in
    // `setup-flow:ai-provider-setup:google:click`. Renaming a choice changes what is counted.
    getTelemetry().capture(`setup-flow:ai-provider-setup:${provider}:click`);
    // "other" stands for no particular provider, so it leads to the providers section of the
    // settings instead of a provider's page.
    if (provider === "other") void scrollToSetting(SettingsSectionId.providers);
    else void navigate({ to: "/providers/$provider", params: { provider } });
  };
}

/**
 * Both are left out by the panel, which has no focus to place and nothing to close.
 */
interface ProviderOptionsProps {
  firstOption?: Ref<HTMLButtonElement>;
  onLocalModelChosen?: () => void;
}

/**
 * The callback runs only after the settings are saved. If saving fails, the error is shown and the
 * callback is not called, so the dialog stays open for another try. Without a callback, a
 * successful save simply ends there.
 */
function ProviderOptions({ firstOption, onLocalModelChosen }: ProviderOptionsProps) {
  const { t } = useTranslator("home");
  const setUp = useSetUpProvider();
  const local = useRunningLocalServers();
  const { updateSettings } = useSettings();
  return (
    <div className="@container">
      {local.map(({ name, model }) => (
        <ProviderOptionRow
          key={name}
          label={`${name}: ${model.displayName}`}
          icon={<ProviderIcon brand={model.provider} />}
          chip={t("shared.firstPrompt.runsHere")}
          className="mb-2"
          onClick={() =>
            void updateSettings({
              selectedModel: { provider: model.provider, name: model.modelName },
            }).then(onLocalModelChosen, showError)
          }
        />
      ))}
      <div className="grid gap-2 @lg:auto-cols-auto @lg:grid-flow-col">
        <ProviderOptionRow
          ref={firstOption}
          label="Google"
          icon={<ProviderIcon brand="gemini" />}
          chip={t("shared.firstPrompt.free")}
          onClick={() => setUp("google")}
        />
        <ProviderOptionRow
          label="OpenRouter"
          icon={<ProviderIcon brand="openrouter" />}
          chip={t("shared.firstPrompt.free")}
          onClick={() => setUp("openrouter")}
        />
        <ProviderOptionRow
          label={t("shared.firstPrompt.otherProviders")}
          icon={<KeyRound />}
          onClick={() => setUp("other")}
        />
      </div>
    </div>
  );
}

interface ProviderOptionRowProps {
  label: string;
  icon: ReactNode;
  /**
   * Without one, the row ends in an arrow.
   */
  chip?: ReactNode;
  onClick: () => void;
  className?: string;
  ref?: Ref<HTMLButtonElement>;
}

/**
 * `button` holds what is not named here, `onClick` and `ref`, and passes both to the real button;
 * the dialog needs that ref for its first focus. `min-w-0` lets a long model name shrink and be
 * cut off rather than widen the row.
 */
function ProviderOptionRow({ label, icon, chip, className, ...button }: ProviderOptionRowProps) {
  return (
    <Button className={cn("h-auto w-full min-w-0 gap-2 p-2", className)} {...button}>
      <Tile>{icon}</Tile>
      <span className="min-w-0 flex-1 truncate text-left">{label}</span>
      {chip ? <Badge variant="ok">{chip}</Badge> : <ChevronRight className="text-3" />}
    </Button>
  );
}
