/*
 * Steers the preview iframe from a row of controls. State flows in through selectors on the
 * iframe's state for this app, and commands flow out as events given to `send`; the toolbar itself
 * keeps no copy of the address or the history. Reloads, history moves and valid navigations are
 * also told to the recorder, if there is one. The measured width of the row decides whether
 * RunActions gets its narrow layout.
 */
import { ArrowLeft, ArrowRight, Cloud, RotateCw } from "lucide-react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useElementSize } from "#ui/kit/use-element-size.ts";
import { useAppPreviewUrl } from "#ui/shared/app-run/state-hooks.ts";
import {
  usePreviewIframeSelector,
  usePreviewIframeSend,
} from "#ui/shared/preview/frame/provider.ts";
import { canGoBack, canGoForward } from "#ui/shared/preview/frame/state.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import type { PreviewRecorder } from "../extensions.ts";
import { AddressBox } from "./address-box.tsx";
import { DeviceModeButton } from "./device-mode.tsx";
import { EditingTools } from "./editing-tools.tsx";
import { previewPathForUrl, validatePreviewPath } from "#ui/shared/preview/paths.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { RunActions } from "./run-actions.tsx";

/**
 * In pixels. Despite the name, the stop button moves into the menu at this limit too, because
 * RunActions treats both alike.
 */
const minWidthForOpenInBrowser = 720;

interface PreviewToolbarProps {
  appId: number;
  loading: boolean;
  /**
   * Undefined when there is nothing to record into; the controls then work the same, as the calls
   * below are optional.
   */
  recorder: PreviewRecorder | undefined;
  onAnnotate: (() => void) | undefined;
}

export function PreviewToolbar({ appId, loading, recorder, onAnnotate }: PreviewToolbarProps) {
  const { t } = useTranslator("home");
  const send = usePreviewIframeSend(appId);
  const hasPageBehind = usePreviewIframeSelector(appId, canGoBack);
  const hasPageAhead = usePreviewIframeSelector(appId, canGoForward);
  const path = usePreviewIframeSelector(appId, (state) => previewPathForUrl(state.currentUrl));
  const otherSite = usePreviewIframeSelector(appId, (state) => state.otherSite);
  const url = useAppPreviewUrl(appId);
  // A width of 0 counts as wide, so the layout is narrow from 1 to 719 and wide from 720 on.
  const [width, ref] = useElementSize("clientWidth");
  // Disables the editing tools, the history buttons, the address box and the refresh button
  // together. RunActions isn't included and decides for itself, so restarting stays possible while
  // no page is there.
  const hasNoPage = loading || !url;

  // An invalid text shows its message and goes nowhere. A result that is neither valid nor invalid
  // is dropped silently, as is a valid one without a URL to resolve it against.
  const navigate = (text: string) => {
    const result = validatePreviewPath(text);
    if (result.type === "invalid") showError(result.message);
    if (result.type !== "valid" || !url) return;
    // The path is resolved against the app's URL: "/about" replaces the path of that URL and keeps
    // its origin. The recorder gets the bare path, without the origin.
    send({ type: "NAVIGATE", url: new URL(result.path, url.appUrl).href });
    recorder?.recordNavigation(result.path);
  };
  const reload = () => {
    send({ type: "RELOAD_REQUESTED" });
    recorder?.recordHistoryMove("reload");
  };
  // The buttons are disabled when the iframe's history has no page in that direction, so this
  // doesn't check again.
  const move = (direction: "back" | "forward") => {
    send({ type: direction === "back" ? "GO_BACK" : "GO_FORWARD" });
    recorder?.recordHistoryMove(direction);
  };

  return (
    <div
      ref={ref}
      className="@container flex min-h-bar shrink-0 flex-wrap items-center gap-1 border-b px-2 py-0.5"
    >
      <EditingTools
        appId={appId}
        disabled={hasNoPage}
        recorder={recorder}
        onAnnotate={onAnnotate}
      />
      <span className="mx-1 hidden h-box border-l border-line-2 @md:block" />
      {url?.mode === "cloud" && (
        <Tooltip text={t("preview.pane.runningInCloudSandbox")}>
          <span
            role="status"
            aria-label={t("preview.pane.runningInCloudSandbox2")}
            data-testid="preview-cloud-badge"
            className="px-1 text-2"
          >
            <Cloud />
          </span>
        </Tooltip>
      )}
      <IconButton
        label={t("preview.pane.navigateBack")}
        data-testid="preview-navigate-back-button"
        disabled={hasNoPage || !hasPageBehind}
        onClick={() => move("back")}
      >
        <ArrowLeft />
      </IconButton>
      <IconButton
        label={t("preview.pane.navigateForward")}
        data-testid="preview-navigate-forward-button"
        disabled={hasNoPage || !hasPageAhead}
        onClick={() => move("forward")}
      >
        <ArrowRight />
      </IconButton>
      <DeviceModeButton />
      {/* Moves to a second row before the address box gets too narrow to use. */}
      <div className="flex min-w-0 grow basis-xs items-center gap-1">
        <AddressBox
          appId={appId}
          path={path}
          otherSite={otherSite}
          disabled={hasNoPage}
          onNavigate={navigate}
        />
        <IconButton
          label={t("preview.pane.refreshPreview")}
          data-testid="preview-refresh-button"
          disabled={hasNoPage}
          onClick={reload}
        >
          <RotateCw />
        </IconButton>
        <RunActions appId={appId} isNarrow={width > 0 && width < minWidthForOpenInBrowser} />
      </div>
    </div>
  );
}
