/*
 * Offers the tools that act on the previewed page and keeps them out of each other's way: picking
 * blocks annotating and recording, and a recording under way blocks annotating. The picker can be
 * toggled by its button, by a shortcut in this window or by a message from the page, all ending in
 * `togglePicker`. If the page has no selector, the same button explains why and, where an upgrade
 * would help, leads to it.
 */
import { useQuery } from "@tanstack/react-query";
import { useSetAtom } from "jotai";
import { CircleDot, PencilRuler, SquareDashedMousePointer } from "lucide-react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useAppPreviewUrl } from "#ui/shared/app-run/state-hooks.ts";
import {
  usePreviewIframeSelector,
  usePreviewIframeSend,
} from "#ui/shared/preview/frame/provider.ts";
import { usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";
import { closeVisualEditorAtom } from "#ui/shared/preview/state.ts";
import { useOpenAppDetails } from "#ui/shared/use-open-app-details.ts";
import { appUpgradesQuery, componentTaggerUpgrade } from "#ui/base/data/app-upgrades.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { commandModifier, useKeyboardShortcut } from "#ui/base/hooks/use-keyboard-shortcut.ts";
import type { PreviewRecorder } from "../extensions.ts";
import { recordingStartPath } from "#ui/shared/preview/paths.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator, verbatim } from "#ui/base/translations/translator.ts";

interface EditingToolsProps {
  appId: number;
  disabled: boolean;
  recorder: PreviewRecorder | undefined;
  /** Missing where no composer takes the picture. */
  onAnnotate: (() => void) | undefined;
}

/** The tools that work on the page: picking a component, annotating, recording a test. */
export function EditingTools({ appId, disabled, recorder, onAnnotate }: EditingToolsProps) {
  const { t } = useTranslator("home");
  const send = usePreviewIframeSend(appId);
  const isPicking = usePreviewIframeSelector(appId, ({ picking }) => picking);
  const selectorReady = usePreviewIframeSelector(appId, (state) => state.selectorReady);
  const { app } = useApp(appId);
  const appUrl = useAppPreviewUrl(appId)?.appUrl;
  const closeVisualEditor = useSetAtom(closeVisualEditorAtom);
  const startPath = usePreviewIframeSelector(appId, (state) => recordingStartPath(state, appUrl));
  // The page must have reported its selector; before that a toggle would reach nothing that can
  // pick.
  const isReady = !disabled && selectorReady;
  // The reason is looked up just while the preview is usable but its selector hasn't reported, so
  // a disabled toolbar gives no explanation.
  const unavailable = useMissingComponents(appId, !disabled && !selectorReady);
  // No recorder counts as idle, or the annotator could not be used where recording isn't offered.
  const isRecorderIdle = !recorder || recorder.phase === "idle";

  const togglePicker = () => {
    // The shortcut is switched off by `isReady` itself, but the page's message can come at any
    // time and needs this check.
    if (!isReady) return;
    // The visual editor is closed when picking is switched off as well as on.
    closeVisualEditor();
    send({ type: "PICKER_TOGGLED" });
  };
  useKeyboardShortcut("c", { ...commandModifier(), shift: true }, togglePicker, isReady);
  // Keys pressed inside the frame don't reach listeners of this window, so the page passes the
  // shortcut on as a message.
  usePreviewPageMessages({ "velkrin-studio-select-component-shortcut": togglePicker });

  return (
    <div
      role="group"
      aria-label={t("preview.pane.previewEditingTools")}
      className="flex items-center gap-1"
    >
      <IconButton
        variant="tool"
        label={
          isPicking
            ? t("preview.pane.deactivateComponentSelector")
            : t("preview.pane.selectComponent")
        }
        shortcut={isPicking || unavailable.reason ? undefined : "mod+shift+c"}
        pressed={isPicking}
        disabled={!isReady && !unavailable.upgrade}
        data-testid="preview-pick-element-button"
        {...(unavailable.reason && { tooltip: unavailable.reason })}
        onClick={unavailable.upgrade ?? togglePicker}
      >
        <SquareDashedMousePointer />
      </IconButton>
      {onAnnotate && (
        <IconButton
          variant="tool"
          label={
            isRecorderIdle
              ? t("preview.pane.activateAnnotator")
              : t("preview.pane.finishRecordingBeforeUsing")
          }
          disabled={disabled || isPicking || !isRecorderIdle}
          data-testid="preview-annotator-button"
          onClick={onAnnotate}
        >
          <PencilRuler />
        </IconButton>
      )}
      {recorder && app?.testingEnabled && (
        <IconButton
          variant="tool"
          label={t(recordLabel(recorder))}
          pressed={!isRecorderIdle}
          disabled={disabled || isPicking || !isRecorderIdle}
          data-testid="preview-record-button"
          onClick={() => recorder.requestStartRecording(startPath)}
        >
          {recorder.phase === "busy" ? (
            <Spinner />
          ) : (
            <CircleDot className={recorder.phase === "recording" ? "text-danger" : undefined} />
          )}
        </IconButton>
      )}
    </div>
  );
}

/** Why the tools have no component to work on, and the way to the upgrade that gives them some. */
function useMissingComponents(appId: number, areMissing: boolean) {
  const { t } = useTranslator("home");
  const openAppDetails = useOpenAppDetails();
  // With `enabled` false nothing is fetched, which spares apps whose selector works.
  const { data: upgrades } = useQuery({ ...appUpgradesQuery(appId), enabled: areMissing });
  // The first test is needed although the query is off then, because it can still return data from
  // the cache. While the upgrades load, the empty result leaves the button disabled and without a
  // reason.
  if (!areMissing || !upgrades) return {};
  const upgrade = upgrades.find(({ id }) => id === componentTaggerUpgrade);
  // Covers both an upgrade that isn't in the list and one that isn't needed. Without an `upgrade`
  // function the button stays disabled and its tooltip gives the reason.
  if (!upgrade?.isNeeded) return { reason: t("preview.pane.pageDoesNotTell") };
  // The function makes the button clickable although no selector is ready, and takes the place of
  // the picker as its click handler.
  return {
    reason: t("preview.pane.appNeedsUpgradeFirst", { title: upgrade.title }),
    upgrade: () => openAppDetails(appId, "upgrades"),
  };
}

/**
 * Needs an entry for each phase of the recorder. The progress message is finished text and not a
 * translation key, hence `verbatim`.
 */
function recordLabel({ phase, progressMessage }: PreviewRecorder): Phrase {
  return {
    idle: phrase("home:preview.pane.recordTest"),
    busy: verbatim(progressMessage),
    recording: phrase("home:preview.pane.recordingUseBarBelow"),
    reviewing: phrase("home:preview.pane.finishRecordedTestIn"),
  }[phase];
}
