import type { RecordedAction, RecorderLocator } from "#bridge/shared/recorder/records.ts";
import type { RecorderCommand } from "#bridge/shared/preview-page/messages.ts";
import { allElements } from "./elements.ts";
import { selectorFor } from "./locator.ts";
import type { Steps } from "./steps.ts";

/** Nothing tells a page that the focus has gone from one of its frames to another. */
const focusPollMs = 200;

type FrameMessage = { type?: unknown; action?: RecordedAction } | null;

/**
 * The frames that the app itself embeds. A page of the app has a recorder there, too, which reports
 * to this page; for any other page, the recording says that what is done in it is left out.
 */
export class EmbeddedFrames {
  readonly #steps: Steps;
  readonly #withRecorder = new WeakSet<object>();
  #token: string | undefined;
  #focusPoll: ReturnType<typeof setInterval> | undefined;
  #focused: Element | null = null;

  constructor(steps: Steps) {
    this.#steps = steps;
    window.addEventListener("message", (event: MessageEvent<FrameMessage>) => this.#receive(event));
  }

  arm(token: string): void {
    this.#token = token;
    this.#focused = document.activeElement;
    this.#focusPoll = setInterval(() => this.followFocus(), focusPollMs);
    this.#tellAll({ type: "activate-velkrin-studio-recorder" });
  }

  disarm(): void {
    clearInterval(this.#focusPoll);
    this.#tellAll({ type: "deactivate-velkrin-studio-recorder" });
    this.#token = undefined;
  }

  #tellAll(command: RecorderCommand): void {
    for (let index = 0; index < window.length; index++) this.#tell(window[index], command);
  }

  /** A page of another origin never receives the token. */
  #tell(frame: Window | undefined, command: RecorderCommand): void {
    frame?.postMessage({ ...command, token: this.#token }, location.origin);
  }

  #receive(event: MessageEvent<FrameMessage>): void {
    const { source, data, origin } = event;
    const frame = source && source !== window && origin === location.origin && findFrame(source);
    if (!frame) return;
    if (data?.type === "velkrin-studio-recorder-initialized") {
      this.#withRecorder.add(source);
      if (this.#token) this.#tell(source as Window, { type: "activate-velkrin-studio-recorder" });
    }
    if (data?.type === "velkrin-studio-recorder-action" && data.action && this.#token)
      this.#steps.post(inFrame(data.action, selectorFor(frame)));
  }

  /** Notes when the user has gone into a frame without a recorder. */
  followFocus(): void {
    const frame = document.activeElement;
    if (!this.#token || frame === this.#focused) return;
    this.#focused = frame;
    if (!(frame instanceof HTMLIFrameElement)) return;
    const isRecorded =
      frame.contentDocument && frame.contentWindow && this.#withRecorder.has(frame.contentWindow);
    if (isRecorded) return;
    this.#steps.post({ kind: "skipped", what: "what was done in an embedded page." });
  }
}

function findFrame(source: MessageEventSource): HTMLIFrameElement | undefined {
  return allElements().find(
    (element): element is HTMLIFrameElement =>
      element instanceof HTMLIFrameElement && element.contentWindow === source,
  );
}

function inFrame(action: RecordedAction, frame: RecorderLocator): RecordedAction {
  const within = (locator: RecorderLocator) => ({
    ...locator,
    frames: [frame, ...(locator.frames ?? [])],
  });
  return {
    ...action,
    ...("locator" in action && action.locator && { locator: within(action.locator) }),
    ...("to" in action && { to: within(action.to) }),
    // Without a list of its own, the frame's whole page scrolls.
    ...(action.kind === "scroll" && {
      list: within(action.list ?? { kind: "css", value: "html" }),
    }),
  };
}
