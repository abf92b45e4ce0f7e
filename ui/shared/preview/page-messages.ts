import { useStore } from "jotai";
import { useCallback, useEffect, useEffectEvent } from "react";
import { dispatchMessage } from "#bridge/shared/preview-page/dispatch-message.ts";
import {
  type MessageHandlers,
  type PageMessage,
  type PanelMessage,
  parsePageMessage,
} from "#bridge/shared/preview-page/messages.ts";
import { previewIframeElementAtom } from "./state.ts";

/** Does nothing without a frame. */
export function postToPreviewPage(frame: HTMLIFrameElement | null, message: PanelMessage): void {
  frame?.contentWindow?.postMessage(message, "*");
}

/** Returns a function that posts to whichever frame the preview shows at that moment. */
export function usePostToPreviewPage(): (message: PanelMessage) => void {
  const store = useStore();
  return useCallback(
    (message) => postToPreviewPage(store.get(previewIframeElementAtom), message),
    [store],
  );
}

/** Receives the well-formed messages of the preview's own page, and those of no other window. */
export function usePreviewPageMessages(
  handlers: MessageHandlers<PageMessage>,
  acceptsOrigin: (origin: string) => boolean = () => true,
): void {
  const store = useStore();
  const onMessage = useEffectEvent(({ source, origin, data }: MessageEvent<unknown>) => {
    const page = store.get(previewIframeElementAtom)?.contentWindow;
    if (!page || source !== page || !acceptsOrigin(origin) || !isHandled(data, handlers)) return;
    const message = parsePageMessage({ ...data, origin });
    if (message) dispatchMessage(handlers, message);
  });

  useEffect(() => {
    addEventListener("message", onMessage);
    return () => removeEventListener("message", onMessage);
  }, []);
}

/** Several views listen, and each message should be parsed only by those that want it. */
function isHandled(data: unknown, handlers: object): data is object {
  if (typeof data !== "object" || data === null || !("type" in data)) return false;
  return typeof data.type === "string" && Object.hasOwn(handlers, data.type);
}
