/*
 * Renders a preview error as a dismissible banner: the message, collapsed to one short line until
 * the user clicks it, and a tip picked by the error's source. An error without a label that isn't
 * about Docker also gets two buttons, to ask the model for a fix and to copy the full message. The
 * fix request carries the message and, for a `failed-page`, recent server errors read from the
 * console at the moment of the click.
 */
import { useAtomValue } from "jotai";
import { Sparkles } from "lucide-react";
import { useState } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import { CopyErrorButton } from "#ui/shared/copy-error-button.tsx";
import type { PreviewError } from "#ui/shared/preview/frame/state.ts";
import { useAppRunRemoteManager } from "#ui/shared/app-run/provider.ts";
import { previewedAppIdAtom } from "#ui/base/state/selection.ts";
import { useFixRequest } from "#ui/shared/use-fix-request.tsx";
import { isVersionCheckedOut } from "#ui/shared/versions/state.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { truncateAtWord } from "#ui/shared/text.ts";
import { lastServerErrors } from "./startup-log.ts";

/**
 * Applies to the first line of a message only, and only while the banner is collapsed.
 */
const summaryLength = 250;

/**
 * Typed as a full record, so a new error source doesn't compile until it has a tip here. A `label`
 * does more than set the title: its presence also removes the fix and copy buttons, so adding one
 * to a page error would take both away.
 */
const sources: Record<PreviewError["source"], { label?: Phrase; tip: Phrase }> = {
  "preview-app": { tip: phrase("home:preview.errors.checkIfRestartingApp") },
  "stuck-page": { tip: phrase("home:preview.errors.mayInEndlessLoop") },
  "failed-page": { tip: phrase("home:preview.errors.serverLogTells") },
  "silent-server": { tip: phrase("home:preview.errors.serverLogMayTell") },
  "refused-page": { tip: phrase("home:preview.errors.refreshReturnsToApp") },
  "velkrin-studio-app": {
    label: phrase("home:preview.errors.internalMorvintStudioError"),
    tip: phrase("home:preview.errors.tryRestartingMorvintStudio"),
  },
  "velkrin-studio-sync": {
    label: phrase("home:preview.errors.cloudSyncIssue"),
    tip: phrase("home:preview.errors.velkrinstudioCouldNotUpload"),
  },
};

/**
 * Replaces the tip of whatever source the error has, because the cause is known from the message
 * itself.
 */
const dockerTip = phrase("home:preview.errors.makeSureDockerDesktop");

interface PreviewErrorBannerProps {
  error: PreviewError;
  onDismiss: () => void;
  className: string;
}

/** An error of the page itself can be handed to the model. */
export function PreviewErrorBanner({ error, onDismiss, className }: PreviewErrorBannerProps) {
  const { t } = useTranslator("home");
  const { message, source } = error;
  const [isExpanded, setExpanded] = useState(false);
  // Matched on the message, since no source stands for Docker. A match swaps the tip and hides the
  // fix and copy buttons even where the source has no label.
  const isDocker = message.includes("Cannot connect to the Docker");
  const { label, tip } = sources[source];
  return (
    <div data-testid="preview-error-banner" className={className}>
      <Banner variant="danger" title={label && t(label)} onClose={onDismiss}>
        <button
          type="button"
          aria-expanded={isExpanded}
          onClick={() => setExpanded(!isExpanded)}
          className="flex max-h-sm w-full items-start gap-1 overflow-y-auto py-px text-left font-mono text-code whitespace-pre-wrap icon-14"
        >
          <Chevron open={isExpanded} className="mt-0.5" />
          {isExpanded ? message : summarize(message)}
        </button>
        <p className="mt-1 text-small text-2">
          {t("preview.errors.tip", { tip: isDocker ? dockerTip : tip })}
        </p>
        {!label && !isDocker && (
          <div className="mt-2 flex flex-wrap gap-2">
            <FixButton {...error} />
            <CopyErrorButton errorMessage={message} />
          </div>
        )}
      </Banner>
    </div>
  );
}

/** The only part of the banner that renders when another chat is selected. */
function FixButton({ message, source }: PreviewError) {
  const { t } = useTranslator("home");
  const { previewConsole } = useAppRunRemoteManager();
  const appId = useAtomValue(previewedAppIdAtom);
  // Called before the early return below, as hooks must run in the same order on each render.
  // `dialog` has to be rendered next to the button, or what the request wants to show would have
  // no place.
  const { ask, dialog, canAsk } = useFixRequest();
  /** Such a page says nothing of its own: its server has logged why. */
  const findReasons = () =>
    source === "failed-page" && appId !== null
      ? lastServerErrors(previewConsole.getSnapshot(appId))
      : [];
  // A turn works on the latest version, which may not have the error of an older one.
  if (isVersionCheckedOut(useVersionPreview(appId).state)) return null;
  return (
    <>
      <Button
        variant="ink"
        size="sm"
        disabled={!canAsk}
        // Not translated: the model reads it.
        onClick={() => ask({ prompt: "Fix error:", log: [message, ...findReasons()].join("\n\n") })}
      >
        <Sparkles />
        {t("preview.errors.fixErrorWithAi")}
      </Button>
      {dialog}
    </>
  );
}

/**
 * For "Build failed\nat a.ts" this gives "Build failed"; the other lines show once the banner is
 * expanded.
 */
function summarize(message: string): string {
  const [line = ""] = message.split("\n", 1);
  return truncateAtWord(line, summaryLength);
}
