import { useSetAtom, useStore } from "jotai";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { frameNameOf } from "#bridge/shared/preview-page/frame-name.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { cn } from "#ui/kit/cn.ts";
import { LoadingBar } from "#ui/kit/loading-bar.tsx";
import { codeChangedAt } from "#ui/shared/preview/frame/code-changes.ts";
import { isVersionCheckedOut } from "#ui/shared/versions/state.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { usePreviewIframe, usePreviewIframeManager } from "#ui/shared/preview/frame/provider.ts";
import { resolveIframeSrc } from "#ui/shared/preview/frame/state.ts";
import { usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";
import { useScreenshotManager } from "#ui/shared/preview/screenshot/provider.ts";
import {
  closeVisualEditorAtom,
  isPreviewPageLoadingAtom,
  previewIframeElementAtom,
} from "#ui/shared/preview/state.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { VisualEditor } from "../visual-editor/visual-editor.tsx";
import { EarlierEntries } from "./earlier-entries.tsx";
import { usePageReports } from "./use-page-reports.ts";
import { noteFocusOf } from "./use-typed-fields.ts";

interface AppPageProps {
  appId: number;
  /** The address of the app's preview proxy. */
  appUrl: string;
}

/** The running app in its frame, connected with the frame machine of that app. */
export function AppPage({ appId, appUrl: given }: AppPageProps) {
  const store = useStore();
  const frames = usePreviewIframeManager();
  const { state, send } = usePreviewIframe(appId);
  // As the page will report it, with the closing slash.
  const appUrl = new URL(given).href;

  useEffect(() => {
    const getPage = () => store.get(previewIframeElementAtom)?.contentWindow ?? null;
    const detach = frames.attach(appId, getPage);
    send({ type: "IFRAME_REPLACED" });
    return detach;
  }, [frames, store, appId, send]);
  useEffect(() => send({ type: "APP_URL_CHANGED", url: appUrl }), [send, appUrl]);

  return (
    <NextFrame
      key={`${state.iframeEpoch}:${appUrl}`}
      appId={appId}
      appUrl={appUrl}
      initialSrc={resolveIframeSrc(state, appUrl)}
    />
  );
}

// Without "allow-top-navigation", so that the app can't lead the window away. Windows that the app opens
// are free of the sandbox, because the browser shows no PDF in one; the host judges each of them anyway.
const sandbox =
  "allow-same-origin allow-scripts allow-forms allow-popups allow-popups-to-escape-sandbox allow-modals allow-orientation-lock allow-pointer-lock allow-presentation allow-downloads";
// Without the clipboard's text, microphone, camera, location and screen. The window has some for
// good, and a question about the others would name the window: one answer would hold for every app.
// An app that focuses a field whenever it loads does so with each change of the agent: the page may
// move the focus, but not take it from the window.
const permissions =
  "clipboard-write; fullscreen; autoplay; picture-in-picture; focus-without-user-activation 'none'";

/** In pixels. A card that is filled with less would show a few giant letters. */
const narrowestPicture = 320;

interface NextFrameProps extends AppPageProps {
  initialSrc: string;
}
interface FrameProps extends NextFrameProps {
  isDrawn: boolean;
  onDrawn(): void;
  onFlood(): void;
}

/** By app, until its last page has ended. */
const endings = new Map<number, Promise<void>>();

/** A page that is blank for longer may wait in a process that nothing can interrupt any more. */
const longestBlankMs = 2_000;
/** How long a process outlives its last frame. */
const processEndMs = 1_000;

/** The pages of an app share a process, so one in an endless loop would keep the next one waiting. */
function endPage(appId: number, blankMs: number): void {
  const waitMs = blankMs > longestBlankMs ? processEndMs : 0;
  const ending = Promise.all([
    ipcClient.system.interruptStuckFrames().catch(console.error),
    new Promise((resolve) => setTimeout(resolve, waitMs)),
  ]).then(() => {
    if (endings.get(appId) === ending) endings.delete(appId);
  });
  endings.set(appId, ending);
}

function NextFrame(props: NextFrameProps) {
  const { appId } = props;
  const store = useStore();
  // The page that this one replaces ends only after this.
  const isReplacing = () => store.get(previewIframeElementAtom) !== null;
  const [mustWait, setMustWait] = useState(() => isReplacing() || endings.has(appId));
  useEffect(() => void Promise.resolve(endings.get(appId)).then(() => setMustWait(false)), [appId]);
  const [isDrawn, setDrawn] = useState(false);
  const setLoading = useSetAtom(isPreviewPageLoadingAtom);
  useLayoutEffect(() => {
    setLoading(!isDrawn);
    return () => setLoading(false);
  }, [isDrawn, setLoading]);
  const [isFlooding, setFlooding] = useState(false);
  const drawn = { isDrawn, onDrawn: () => setDrawn(true) };
  const onFlood = () => {
    setDrawn(true);
    // The page's messages would come before whatever React puts off.
    flushSync(() => setFlooding(true));
  };
  return !mustWait && !isFlooding && <Frame {...props} {...drawn} onFlood={onFlood} />;
}

/** One frame element. Its source never changes: that would load the page again. */
function Frame({ appId, appUrl, initialSrc, isDrawn, onDrawn, onFlood }: FrameProps) {
  const { t } = useTranslator("home");
  const [src] = useState(initialSrc);
  const [name] = useState(() => frameNameOf(codeChangedAt(appId)));
  const frame = useRef<HTMLIFrameElement>(null);
  const setFrameElement = useSetAtom(previewIframeElementAtom);
  const closeVisualEditor = useSetAtom(closeVisualEditorAtom);
  const screenshots = useScreenshotManager();
  const { onLoad, hasAnswered } = usePageReports(appId, appUrl, onFlood);
  const isLooking = isVersionCheckedOut(useVersionPreview(appId).state);

  useLayoutEffect(() => {
    const shownAt = performance.now();
    const element = frame.current;
    setFrameElement(element);
    return () => {
      noteFocusOf(appId, element);
      endPage(appId, hasAnswered() ? 0 : performance.now() - shownAt);
      setFrameElement(null);
      closeVisualEditor();
      screenshots.send(appId, { type: "PAGE_GONE" });
    };
  }, [appId, hasAnswered, screenshots, setFrameElement, closeVisualEditor]);

  usePreviewPageMessages({
    "velkrin-studio-document-loaded"() {
      closeVisualEditor();
      screenshots.send(appId, { type: "PAGE_GONE" });
    },
    "velkrin-studio-component-selector-initialized"() {
      onDrawn();
      screenshots.send(appId, { type: "SELECTOR_READY" });
    },
    "velkrin-studio-screenshot-response": ({ requestId, success, dataUrl }) => {
      const ok = success && (frame.current?.clientWidth ?? 0) >= narrowestPicture;
      screenshots.send(appId, { type: "RESPONSE", requestId, ok, dataUrl });
    },
  });

  return (
    <>
      <LoadingBar isVisible={!isDrawn} className="absolute inset-x-0 top-0" />
      <iframe
        ref={frame}
        name={name}
        src={src}
        title={t("preview.page.previewApp", { appId })}
        data-testid="preview-iframe-element"
        sandbox={sandbox}
        allow={permissions}
        onLoad={() => {
          onLoad();
          onDrawn();
          screenshots.send(appId, { type: "IFRAME_LOADED" });
        }}
        // A page without a background of its own expects white, also in a dark window. Before there
        // is one, that would be a flash.
        className={cn("block size-full scheme-light", isDrawn && "bg-on-picture")}
      />
      <VisualEditor appId={appId} />
      <EarlierEntries isLooking={isLooking} />
    </>
  );
}
