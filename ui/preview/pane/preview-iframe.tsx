/*
 * Puts together the preview of the selected app: toolbar, recorder strip, error banner and either
 * the running page or the loading screen. The page shows once there is a URL and the app is
 * neither starting nor stopping. The annotator lies over all of this, and while its screenshot is
 * open the parts beneath are inert but stay mounted.
 */
import { useAtomValue } from "jotai";
import { cn } from "#ui/kit/cn.ts";
import { useAppPreviewUrl, usePreviewReloadEpoch } from "#ui/shared/app-run/state-hooks.ts";
import {
  usePreviewIframeSelector,
  usePreviewIframeSend,
} from "#ui/shared/preview/frame/provider.ts";
import { previewedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { PreviewAnnotationView } from "../annotator/annotation-view.tsx";
import { useAnnotator } from "../annotator/use-annotator.ts";
import { PreviewErrorBanner } from "../errors/error-banner.tsx";
import { PreviewLoadingScreen } from "../errors/loading-screen.tsx";
import { MovedAddress, PartPortConflict } from "../errors/port-conflict.tsx";
import type { PreviewExtensions } from "../extensions.ts";
import { AppPage } from "../page/app-page.tsx";
import { useDeviceWidth } from "./device-mode.tsx";
import { PreviewToolbar } from "./toolbar.tsx";
import { useCloudSyncErrors } from "./use-cloud-sync-errors.ts";

/**
 * The recorder and the file receiver are optional; without `onAttachFiles` neither the annotate
 * button nor the drawing view appears.
 */
interface PreviewIframeProps extends Pick<PreviewExtensions, "recorder" | "onAttachFiles"> {
  /** The app is being started or stopped. */
  loading: boolean;
}

/** The "preview" mode: the running app under its toolbar. */
export function PreviewIframe(props: PreviewIframeProps) {
  const { t } = useTranslator("home");
  const appId = useAtomValue(previewedAppIdAtom);
  // Compared with null and not tested for truth, so that an id of 0 would still count as an app.
  if (appId === null) return <p className="p-4 text-2">{t("preview.pane.selectAppSeePreview")}</p>;
  // The key makes a new pane for another app, so an open drawing or a half-typed path doesn't pass
  // from one app to the next.
  return <Pane key={appId} appId={appId} {...props} />;
}

function Pane({ appId, loading, recorder, onAttachFiles }: PreviewIframeProps & { appId: number }) {
  // May be missing, and the code below then shows the loading screen even if `loading` is false.
  const url = useAppPreviewUrl(appId);
  // A reload replaces the page alone: an open dialog, a typed path and a drawing stay.
  const pageKey = `${usePreviewReloadEpoch(appId)}:${recorder?.reloadKey}`;
  const send = usePreviewIframeSend(appId);
  const width = useDeviceWidth();
  // A screenshot may be taken just while no recording is being prepared, made or looked through.
  const annotator = useAnnotator({ isAllowed: !recorder || recorder.phase === "idle" });
  useCloudSyncErrors(appId, url?.mode === "cloud");
  // While the recorder is busy the page is dimmed and takes no input, and the recorder's own
  // overlay lies above it. With no recorder this is false.
  const isRecorderBusy = recorder?.phase === "busy";
  // During a start or stop the error is held back but not dismissed: if the state still has it
  // afterwards, it shows again.
  const error = usePreviewIframeSelector(appId, (state) => (loading ? undefined : state.error));
  // The banner has two places, floating over the page or in the flow above the loading screen, and
  // the caller's classes make the difference. Both dismiss the same error in the frame's state.
  const showError = (className: string) =>
    error && (
      <PreviewErrorBanner
        error={error}
        onDismiss={() => send({ type: "DISMISS" })}
        className={className}
      />
    );

  return (
    <div className="relative isolate flex h-full flex-col">
      <div inert={annotator.screenshot !== null} className="contents">
        <PreviewToolbar
          appId={appId}
          loading={loading}
          recorder={recorder}
          onAnnotate={onAttachFiles && annotator.open}
        />
        {recorder?.statusStrip}
        <div className="relative min-h-0 flex-1 overflow-x-auto bg-sunken">
          {url && !loading ? (
            <>
              <div
                inert={isRecorderBusy}
                style={{ width }}
                className={cn(
                  "relative mx-auto h-full",
                  width && "outline-1 outline-line",
                  isRecorderBusy && "opacity-50",
                )}
              >
                <AppPage key={pageKey} appId={appId} appUrl={url.appUrl} />
              </div>
              {/* Over the page, so that it keeps its size. */}
              {showError("absolute inset-x-2 top-2 rounded-2 shadow-menu")}
            </>
          ) : (
            <div className="flex h-full flex-col overflow-y-auto">
              {showError("px-4 pt-4")}
              <PreviewLoadingScreen appId={appId} loading={loading} />
            </div>
          )}
          {isRecorderBusy && recorder.setupOverlay}
        </div>
        {url?.isMoved && <MovedAddress />}
        {url && !loading && <PartPortConflict appId={appId} />}
      </div>
      {/* Over the page and not in its place, so that the app keeps its state meanwhile. */}
      {annotator.screenshot && onAttachFiles && (
        <PreviewAnnotationView
          screenshot={annotator.screenshot}
          onSubmit={onAttachFiles}
          onClose={annotator.close}
        />
      )}
    </div>
  );
}
