/*
 * Shows the start page with its composer, prompt ideas, setup button and recent apps, or a
 * progress view while a first prompt is being carried out. The phase of the first prompt flow
 * decides between the two. Ideas and the composer meet in the shared text atom, and the submit
 * handler comes from the same hook that arms the setup, so the page itself passes no text along.
 */
import { useSetAtom } from "jotai";
import { FolderInput, KeyRound, ShieldCheck } from "lucide-react";
import { useState } from "react";
import { AccentMark } from "#ui/kit/accent-mark.ts";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { ImportProjectDialog } from "#ui/navigation/import/import-project-dialog.tsx";
import { useFirstPromptStatus } from "#ui/shared/first-prompt/use-first-prompt.ts";
import { useLanguageModelProviders } from "#ui/base/data/use-language-model-providers.ts";
import { composerArea } from "#ui/base/main-content.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { homeChatInputValueAtom } from "#ui/base/state/composer.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { HomeChatInput } from "./home-chat-input.tsx";
import { PromptIdeas } from "./prompt-ideas.tsx";
import { RecentAppsSection } from "./recent-apps-section.tsx";
import { TelemetryConsentBanner } from "./telemetry-consent-banner.tsx";
import { useHomeSubmit } from "./use-home-submit.ts";

/**
 * In these phases the progress view replaces the whole page. Checking the providers is not among
 * them: the composer stays visible then, but disabled.
 */
const workingPhases = new Set(["creating", "postCreate", "dispatching", "navigating"]);

/** Where work starts that is not in a chat yet. */
export function HomePage() {
  const { t } = useTranslator("chat");
  const { phase, isExistingAppSubmission } = useFirstPromptStatus();
  // The page takes only the setter, so typing does not render it. Choosing an idea replaces the
  // text that is there.
  const setText = useSetAtom(homeChatInputValueAtom);
  const { submitHomePrompt, armForSetup, isCreatingProject } = useHomeSubmit();
  // This return has to stay below the hooks, since React needs the same hooks in each render. It
  // unmounts the composer, whose text survives in the atom.
  if (workingPhases.has(phase)) return <Progress isExistingApp={isExistingAppSubmission} />;

  // Creating a project for research or a chat is tracked by the submit hook and not by the phase,
  // so both are needed to block a second submission.
  const disabled = phase === "checkingProviders" || isCreatingProject;
  return (
    <div {...composerArea} className="flex h-full flex-col">
      <Page width="home" className="pt-[clamp(8px,11vh-24px,80px)]">
        <PageHeader
          className="mb-3"
          eyebrow={
            <>
              <AccentMark className="text-accent" />
              {t("composer.home.morvintCommandCenter")}
            </>
          }
          title={<span className="my-1 block">{t("composer.home.workspaceInFocus")}</span>}
          description={t("composer.home.manageProjectsCoordinateAgents")}
        />
        <div className="mb-4 flex items-center gap-1 text-small text-2 icon-14">
          <ShieldCheck className="text-accent" />
          {t("composer.home.approvalBeforeAction")}
          <span aria-hidden className="ml-1">
            ·
          </span>
          <ImportProjectButton />
        </div>
        <HomeChatInput disabled={disabled} onSubmit={() => void submitHomePrompt()} />
        <div className="mt-3 flex flex-wrap gap-2">
          <PromptIdeas disabled={disabled} onChoose={setText} />
          <SetupPill onClick={armForSetup} />
        </div>
        <RecentAppsSection />
      </Page>
      <TelemetryConsentBanner />
    </div>
  );
}

/**
 * The status role lets screen readers announce the change. The line break between the two
 * sentences shows because the paragraph keeps line breaks.
 */
function Progress({ isExistingApp }: { isExistingApp: boolean }) {
  const { t } = useTranslator("home");
  return (
    <div role="status" className="flex h-full flex-col items-center justify-center p-8 text-center">
      <Spinner className="mb-4 size-8 border-mark text-accent" />
      <h1 className="text-title">{t(isExistingApp ? "startingChat" : "buildingApp")}</h1>
      <p className="mt-1 whitespace-pre-line text-2">
        {isExistingApp ? t("creatingNewChat") : `${t("settingUp")}\n${t("mightTakeMoment")}`}
      </p>
    </div>
  );
}

/**
 * The open state is kept here, so opening the dialog does not render the rest of the page.
 */
function ImportProjectButton() {
  const { t } = useTranslator("chat");
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button size="sm" variant="ghost" onClick={() => setOpen(true)}>
        <FolderInput />
        {t("composer.home.importProject")}
      </Button>
      <ImportProjectDialog open={isOpen} onOpenChange={setOpen} />
    </>
  );
}

/**
 * Nothing is shown until settings and providers are loaded, as the label would otherwise first ask
 * to connect and then change.
 */
function SetupPill({ onClick }: { onClick: () => void }) {
  const { t } = useTranslator("chat");
  const { settings } = useSettings();
  const { isLoading, isAnyProviderSetup } = useLanguageModelProviders();
  // The gateway serves every model, so there is nothing left to set up.
  if (!settings || isLoading || settings.providerSettings.auto?.apiKey?.value) return null;
  // This changes only the label and the accent colour; a click arms the setup in both cases.
  const isSetUp = isAnyProviderSetup();
  return (
    <Button
      variant="ghost"
      className={cn("-mr-2.5 ml-auto", !isSetUp && "text-accent hover:text-accent")}
      onClick={onClick}
    >
      <KeyRound />
      {isSetUp ? t("composer.home.manageAiSetup") : t("composer.home.connectAiBuildTakes")}
    </Button>
  );
}
