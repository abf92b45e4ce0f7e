import type { MessageOfType } from "#bridge/shared/preview-page/messages.ts";
import {
  appliedTransition,
  changeOrIgnore,
  ignoredTransition,
  type TransitionResult,
} from "#bridge/shared/state/transition.ts";

/** A turn changed files, the user committed, or the app has no screenshot yet. */
export type ScreenshotCaptureSource = "stream" | "commit" | "fallback";

/** How far the capture is. It waits for a frame ("pending"), then for the page to settle. */
type Capture =
  | { status: "idle" }
  | ({ source: ScreenshotCaptureSource } & (
      | { status: "pending" | "saving" }
      | { status: "settling"; settleToken: number }
      | { status: "resolvingCommit"; requestId: string }
      | { status: "awaitingResponse"; requestId: string; commitHash: string }
    ));

export interface ScreenshotCaptureState {
  capture: Capture;
  /** One more capture, asked for after the current one had stopped waiting. */
  queuedSource: ScreenshotCaptureSource | null;
  /** The frame shows a page. */
  iframeLoaded: boolean;
  /** Counts the settle waits; only the newest one moves the capture on. */
  settleCount: number;
}

export type ScreenshotCaptureEvent =
  | { type: "CAPTURE_REQUESTED"; source: ScreenshotCaptureSource }
  /** A page is gone when the next one begins to load, and when its app is hidden. */
  | { type: "IFRAME_LOADED" | "SELECTOR_READY" | "PAGE_GONE" | "SAVED" }
  | { type: "SETTLE_ELAPSED"; requestId: string; settleToken: number }
  | { type: "COMMIT_RESOLVED"; requestId: string; hash: string }
  | { type: "RESPONSE"; requestId: string; ok: boolean; dataUrl?: string }
  | { type: "SAVE_FAILED"; requestId?: string };

export type ScreenshotCaptureCommand =
  | { type: "schedule-settle"; settleToken: number }
  | { type: "cancel-settle" | "check-existing-screenshots" }
  | { type: "resolve-commit-hash" | "post-capture-request"; requestId: string }
  | { type: "save-screenshot"; commitHash: string; dataUrl: string };

type State = ScreenshotCaptureState;
type Event = ScreenshotCaptureEvent;
type Result = TransitionResult<State, ScreenshotCaptureCommand>;

export const initialScreenshotCaptureState: State = {
  capture: { status: "idle" },
  queuedSource: null,
  iframeLoaded: false,
  settleCount: 0,
};

const transitions: {
  [Type in Event["type"]]: (state: State, event: MessageOfType<Event, Type>) => Result;
} = {
  CAPTURE_REQUESTED(state, { source }) {
    const { capture } = state;
    if (capture.status === "idle") return start(state, source);
    const isWaiting = capture.status === "pending" || capture.status === "settling";
    const next = isWaiting ? { capture: { ...capture, source } } : { queuedSource: source };
    return changeOrIgnore("request-already-current", state, next);
  },

  IFRAME_LOADED(state) {
    const source = unfinishedSource(state);
    // A picture of the page that was just replaced is of no use: start over.
    if (source) return start({ ...state, iframeLoaded: true }, source);
    return showPage(state);
  },

  /** A page may draw its first element long after it has loaded. */
  SELECTOR_READY(state) {
    const { capture } = state;
    if (capture.status === "pending")
      return start({ ...state, iframeLoaded: true }, capture.source);
    return showPage(state);
  },

  PAGE_GONE(state) {
    const source = unfinishedSource(state);
    if (!source || state.capture.status === "pending")
      return changeOrIgnore("already-gone", state, { iframeLoaded: false });
    return appliedTransition(
      { ...state, iframeLoaded: false, queuedSource: null, capture: { status: "pending", source } },
      [{ type: "cancel-settle" }],
    );
  },

  SETTLE_ELAPSED(state, { requestId, settleToken }) {
    const { capture } = state;
    if (capture.status !== "settling") return ignoredTransition(state, "capture-not-active");
    if (capture.settleToken !== settleToken) return ignoredTransition(state, "stale-request");
    return appliedTransition(
      { ...state, capture: { status: "resolvingCommit", source: capture.source, requestId } },
      [{ type: "resolve-commit-hash", requestId }],
    );
  },

  COMMIT_RESOLVED(state, { requestId, hash }) {
    const { capture } = state;
    if (capture.status !== "resolvingCommit" || capture.requestId !== requestId)
      return ignoredTransition(state, "stale-request");
    return appliedTransition(
      { ...state, capture: { ...capture, status: "awaitingResponse", commitHash: hash } },
      [{ type: "post-capture-request", requestId }],
    );
  },

  RESPONSE(state, { requestId, ok, dataUrl }) {
    const { capture } = state;
    if (capture.status !== "awaitingResponse" || capture.requestId !== requestId)
      return ignoredTransition(state, "stale-request");
    if (!ok || !dataUrl) return advanceQueue(state);
    return appliedTransition({ ...state, capture: { status: "saving", source: capture.source } }, [
      { type: "save-screenshot", commitHash: capture.commitHash, dataUrl },
    ]);
  },

  SAVED: (state) =>
    state.capture.status === "saving"
      ? advanceQueue(state)
      : ignoredTransition(state, "not-saving"),

  SAVE_FAILED(state, { requestId }) {
    const { capture } = state;
    if (requestId === undefined)
      return capture.status === "idle" || capture.status === "pending"
        ? ignoredTransition(state, "capture-not-active")
        : advanceQueue(state);
    return "requestId" in capture && capture.requestId === requestId
      ? advanceQueue(state)
      : ignoredTransition(state, "stale-request");
  },
};

export function transitionScreenshotCapture(state: State, event: Event): Result {
  return (transitions[event.type] as (state: State, event: Event) => Result)(state, event);
}

/** The reason of the capture that still needs the page, if there is one. */
function unfinishedSource({ capture, queuedSource }: State): ScreenshotCaptureSource | null {
  if (capture.status === "idle" || capture.status === "saving") return null;
  return queuedSource ?? capture.source;
}

/** The page may be the first one of an app that has no picture yet. */
function showPage(state: State): Result {
  if (state.capture.status !== "idle")
    return changeOrIgnore("already-loaded", state, { iframeLoaded: true });
  const next = state.iframeLoaded ? state : { ...state, iframeLoaded: true };
  return appliedTransition(next, [{ type: "check-existing-screenshots" }]);
}

function start(state: State, source: ScreenshotCaptureSource): Result {
  const started = { ...state, queuedSource: null };
  if (!state.iframeLoaded)
    return appliedTransition({ ...started, capture: { status: "pending", source } });
  const settleToken = state.settleCount + 1;
  return appliedTransition(
    { ...started, settleCount: settleToken, capture: { status: "settling", source, settleToken } },
    [{ type: "schedule-settle", settleToken }],
  );
}

function advanceQueue(state: State): Result {
  if (state.queuedSource) return start(state, state.queuedSource);
  return appliedTransition({ ...state, capture: { status: "idle" } });
}
