import { dispatchMessage } from "#bridge/shared/preview-page/dispatch-message.ts";
import type {
  MessageHandlers,
  PageMessage,
  PanelMessage,
} from "#bridge/shared/preview-page/messages.ts";

export function postToPanel(message: PageMessage): void {
  window.parent.postMessage(message, "*");
}

/** Takes commands from the window that embeds the page, and from no other. */
export function onPanelMessages(handlers: MessageHandlers<PanelMessage>): void {
  window.addEventListener("message", ({ source, data }: MessageEvent<unknown>) => {
    if (source === window.parent && typeof data === "object" && data !== null)
      dispatchMessage(handlers, data as PanelMessage);
  });
}
