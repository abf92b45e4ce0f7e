import { dispatchMessage } from "#bridge/shared/preview-page/dispatch-message.ts";
import type {
  MessageHandlers,
  PageMessage,
  PanelMessage,
  RecorderCommand,
} from "#bridge/shared/preview-page/messages.ts";

/**
 * The window that embeds the page. Some editors hide it from the page in which they are written, so
 * whoever puts a script there passes it on with the script's element.
 */
const { panel = window.parent } = (document.currentScript ?? {}) as { panel?: Window };

export function postToPanel(message: PageMessage, transfer: Transferable[] = []): void {
  panel.postMessage(message, "*", transfer);
}

/** Takes commands from the window that embeds the page, and from no other. */
export function onPanelMessages(handlers: MessageHandlers<PanelMessage>): void {
  window.addEventListener("message", ({ source, data }: MessageEvent<unknown>) => {
    if (source === panel && typeof data === "object" && data !== null)
      dispatchMessage(handlers, data as PanelMessage);
  });
}

/**
 * Any page could frame the app's local address, so these commands need the token in an attribute of
 * the running script. Call this while the script starts: it removes the token from the document
 * before the app's own scripts can read it.
 */
export function onRecorderCommands(
  tokenAttribute: string,
  handlers: MessageHandlers<RecorderCommand & { token: string }>,
): void {
  const token = document.currentScript?.getAttribute(tokenAttribute);
  document.currentScript?.removeAttribute(tokenAttribute);
  // A page outside a frame is its own parent.
  if (!token || panel === window) return;
  window.addEventListener(
    "message",
    ({ source, data }: MessageEvent<{ token?: unknown } | null>) => {
      if (source === panel && data?.token === token)
        dispatchMessage(handlers, data as RecorderCommand & { token: string });
    },
  );
}
