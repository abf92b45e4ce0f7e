import type { HistoryEffect, PanelMessage } from "#bridge/shared/preview-page/messages.ts";

export interface PreviewError {
  message: string;
  /**
   * The page reported it or no longer responds, the server sends an error in its place or nothing, a site
   * to which a link has led refuses to be shown here, the app's run failed, or files did not reach the
   * cloud sandbox.
   */
  source:
    | "preview-app"
    | "stuck-page"
    | "failed-page"
    | "silent-server"
    | "refused-page"
    | "velkrin-studio-app"
    | "velkrin-studio-sync";
}

/** What a window knows about the preview frame of one app. */
export interface PreviewIframeState {
  /** Absolute URLs, oldest first. */
  history: readonly string[];
  position: number;
  /** What the frame shows, and what a new frame element loads. */
  currentUrl: string | null;
  /** Who chose `currentUrl`: nobody, the page itself, or the user through the panel. */
  currentUrlSource: "none" | "app" | "velkrin-studio";
  /** The host of the page in the frame, where that is none of the app. */
  otherSite: string | null;
  /** The pane creates a new frame element whenever it grows. */
  iframeEpoch: number;
  /** The page has loaded, and does not hang: it takes the panel's messages. */
  isListening: boolean;
  /** The page takes in what changes in the app's files, and so keeps its state. */
  takesUpdates: boolean;
  /** The page has not said yet that it has taken in the last change. */
  awaitsUpdate: boolean;
  /**
   * The next page comes because the app has changed, or the user has looked at another one. So he goes on
   * with what he has typed.
   */
  keepsFields: boolean;
  selectorReady: boolean;
  picking: boolean;
  /** The boxes of the selected components must be drawn in the page again. */
  restoreQueued: boolean;
  preserveHistoryOnNextReplacement: boolean;
  error?: PreviewError;
}

export const initialPreviewIframeState: PreviewIframeState = {
  history: [],
  position: 0,
  currentUrl: null,
  currentUrlSource: "none",
  otherSite: null,
  iframeEpoch: 0,
  isListening: false,
  takesUpdates: false,
  awaitsUpdate: false,
  keepsFields: false,
  selectorReady: false,
  picking: false,
  restoreQueued: false,
  preserveHistoryOnNextReplacement: false,
};

/** What a chat tab sends when it is selected again. */
export type PreviewFrameEvent =
  | {
      type: "RESTORE_PRESENTATION";
      history: readonly string[];
      position: number;
      source?: PreviewIframeState["currentUrlSource"];
      preserveHistoryOnNextReplacement?: boolean;
    }
  | { type: "SELECTION_RESTORE_QUEUED" };

export type PreviewIframeEvent =
  | PreviewFrameEvent
  | { type: "APP_URL_CHANGED"; url: string }
  | { type: "NAVIGATE"; url: string }
  | { type: "NAVIGATED_IN_APP"; kind: "pushState" | "replaceState"; url: string }
  | { type: "NAVIGATED_IN_APP"; kind: "documentLoad"; url: string; historyEffect: HistoryEffect }
  | { type: "PAGE_BEGAN"; otherSite: string | null }
  | { type: "GO_BACK" | "GO_FORWARD" }
  | { type: "RUNTIME_RESTARTED" | "RELOAD_REQUESTED" | "IFRAME_REPLACED" | "IFRAME_LOADED" }
  /** The app's server sends its pages an update; files have changed; a new page comes for the change. */
  | { type: "APP_UPDATED" | "APP_CHANGED" | "APP_RENEWED" }
  /** The page shows edits of the visual editor that were saved or discarded. */
  | { type: "EDITS_ENDED" }
  /** Without our scripts, as a text, or the error of a server that still starts. */
  | { type: "SILENT_PAGE_LOADED" }
  | { type: "PAGE_TAKES_UPDATES" | "PAGE_NEEDS_RELOAD" }
  | ({ type: "IFRAME_ERROR" } & PreviewError)
  | { type: "SYNC_ERROR" | "APP_ERROR"; message: string }
  | { type: "SYNC_RECOVERED" | "PAGE_RECOVERED" | "APP_ERROR_CLEARED" | "DISMISS" }
  | { type: "SELECTOR_READY" | "PICKER_TOGGLED" | "PICKER_DEACTIVATED" | "SELECTION_RESTORED" };

/** A message for the page; "restore-overlays" stands for the one that the selection calls for. */
export type PreviewIframeCommand = PanelMessage | { type: "restore-overlays" };

export const canGoBack = ({ position }: PreviewIframeState): boolean => position > 0;

export const canGoForward = ({ position, history }: PreviewIframeState): boolean =>
  position < history.length - 1;

export function isSameOrigin(one: string, other: string): boolean {
  const origin = URL.parse(one)?.origin;
  return origin !== undefined && origin === URL.parse(other)?.origin;
}

/** A new frame opens the page that the user was on, unless the app has moved to another port. */
export function resolveIframeSrc({ currentUrl }: PreviewIframeState, appUrl: string): string {
  return currentUrl && isSameOrigin(currentUrl, appUrl) ? currentUrl : appUrl;
}
