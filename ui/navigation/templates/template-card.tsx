/*
 * Shows one template as a card and decides whether a click on it may select the template. The
 * click passes through a consent check and an account check before the parent's callback receives
 * the id, and community code opens a notice whose acceptance selects as well. The selection itself
 * lives with the parent, while the card keeps just the open state of its notice. Buttons with an
 * action of their own are wrapped so that their clicks stay away from the card.
 */
import { type MouseEvent, useState } from "react";
import { ExternalLink } from "lucide-react";
import type { AppTemplate } from "#bridge/contracts/template.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { CommunityTemplateNotice } from "./community-template-notice.tsx";
import { TemplatePicture } from "./template-picture.tsx";

interface TemplateCardProps {
  template: AppTemplate;
  isSelected: boolean;
  /**
   * Runs from `choose` when its checks pass, or from `accept`.
   */
  onSelect: (templateId: string) => void;
  /**
   * Takes no id: the button behind it is visible just on the selected card.
   */
  onCreateApp: () => void;
}

export function TemplateCard({ template, isSelected, onSelect, onCreateApp }: TemplateCardProps) {
  const { t } = useTranslator("home");
  // An experimental template loses the official badge even if it is official, so at most one badge
  // is drawn.
  const { id, title, description, githubUrl, isOfficial, isExperimental, requiresNeon } = template;
  const { settings, updateSettings } = useSettings();
  const [isNoticeOpen, setNoticeOpen] = useState(false);

  // The order matters: consent comes before the account, so one click shows a notice or a warning,
  // not both. Settings that are still undefined count as no consent and no token. An official
  // template that requires Neon skips the first test and, without a token, ends in the warning
  // with nothing selected.
  const choose = () => {
    if (!isOfficial && !settings?.acceptedCommunityCode) setNoticeOpen(true);
    else if (requiresNeon && !settings?.neon?.accessToken)
      showWarning(t("navigation.templates.pleaseConnectNeonAccount"));
    else onSelect(id);
  };
  const accept = () => {
    // A failure shows up as a toast of its own.
    updateSettings({ acceptedCommunityCode: true }).catch(() => {});
    // Doesn't wait for the consent to be stored, so the card is selected even while that write is
    // under way.
    onSelect(id);
    setNoticeOpen(false);
  };

  // The notice is a sibling of the article because React passes clicks up the component tree;
  // inside it, Accept or Cancel would run `choose` too. The create button of an unselected card is
  // invisible rather than left out, which keeps its space and the height of the card.
  return (
    <>
      <article
        onClick={choose}
        className={cn(
          "flex flex-col overflow-hidden rounded-2 border transition",
          isSelected
            ? "outline-2 outline-offset-1 outline-accent"
            : "hover:-translate-y-0_5 hover:border-line-field",
        )}
      >
        <div className="relative h-xs">
          <TemplatePicture template={template} className={cn(isSelected && "opacity-72")} />
          {isSelected && (
            <Badge variant="ask" className="absolute top-2 right-2">
              {t("navigation.templates.selected")}
            </Badge>
          )}
        </div>
        <div className="flex flex-1 flex-col gap-2 p-3">
          <div className="flex items-center gap-2">
            {/* Its click is the card's. */}
            <button
              type="button"
              aria-pressed={isSelected}
              className="min-w-0 flex-1 text-left font-semibold"
            >
              {title}
            </button>
            {isOfficial && !isExperimental && <Badge>{t("navigation.templates.official")}</Badge>}
            {isExperimental && (
              <Badge variant="warn">{t("navigation.templates.experimental")}</Badge>
            )}
          </div>
          <p className="h-form overflow-y-auto text-small text-2">{description}</p>
          {githubUrl && (
            <Button
              variant="ghost"
              size="sm"
              onClick={apart(() => openExternalUrl(githubUrl))}
              className="-ml-2 self-start"
            >
              <ExternalLink />
              {t("navigation.templates.viewOnGithub")}
            </Button>
          )}
          <Button
            variant="ink"
            onClick={apart(onCreateApp)}
            className={cn("mt-auto w-full", !isSelected && "invisible")}
          >
            {t("navigation.templates.createApp")}
          </Button>
        </div>
      </article>
      <CommunityTemplateNotice
        isOpen={isNoticeOpen}
        onAccept={accept}
        onCancel={() => setNoticeOpen(false)}
      />
    </>
  );
}

/** For buttons in the card whose click doesn't select it. */
const apart = (run: () => void) => (event: MouseEvent) => {
  // Without this, opening GitHub from an unselected community card could also bring up the notice.
  event.stopPropagation();
  run();
};
