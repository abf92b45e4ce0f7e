import type { RecordedAction, RecorderLocator } from "#bridge/shared/recorder/records.ts";
import type { RecorderCommand } from "#bridge/shared/preview-page/messages.ts";
import { allElements } from "./elements.ts";
import { selectorFor } from "./locator.ts";
import type { Steps } from "./steps.ts";

/** Nothing tells a page that the focus has gone from one of its frames to another. */
const focusPollMs = 200;

type FrameMessage = { type?: unknown; action?: RecordedAction } | null;

/** How a page gets this recorder. */
export interface OwnScript {
  text: string;
  nonce: string;
  tokenAttribute: string;
}

/**
 * The frames that the app itself embeds. A page of the app has a recorder there, too, which reports
 * to this page; for any other page, the recording says that what is done in it is left out.
 */
export class EmbeddedFrames {
  readonly #steps: Steps;
  readonly #script: OwnScript;
  /** The roots of their documents: an app may write another document into the same frame. */
  readonly #withRecorder = new WeakSet<Element>();
  #token: string | undefined;
  #focusPoll: ReturnType<typeof setInterval> | undefined;
  #focused: Element | null = null;

  constructor(steps: Steps, script: OwnScript) {
    this.#steps = steps;
    this.#script = script;
    window.addEventListener("message", (event: MessageEvent<FrameMessage>) => this.#receive(event));
  }

  arm(token: string): void {
    this.#token = token;
    this.#focused = document.activeElement;
    this.#focusPoll = setInterval(() => this.followFocus(), focusPollMs);
    this.#tellAll({ type: "activate-velkrin-studio-recorder" });
    for (const element of allElements()) this.enter(element);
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
      if (frame.contentDocument) this.#withRecorder.add(frame.contentDocument.documentElement);
      if (this.#token) this.#tell(source as Window, { type: "activate-velkrin-studio-recorder" });
    }
    if (data?.type === "velkrin-studio-recorder-action" && data.action && this.#token)
      this.#steps.post(inFrame(data.action, selectorFor(frame)));
  }

  /**
   * Many editors write their text into an empty page of their own. No server has sent that, so it gets
   * its recorder here, and again after it was written anew.
   */
  enter(element: Element | null): void {
    if (!this.#token || !(element instanceof HTMLIFrameElement)) return;
    const address = element.getAttribute("src") ?? "";
    const isServed = address !== "" && !/^(about|blob|javascript):/i.test(address);
    const page = isServed ? undefined : element.contentDocument;
    const root = page?.documentElement;
    if (!root || this.#withRecorder.has(root)) return;
    this.#withRecorder.add(root);
    const script = page.createElement("script");
    script.nonce = this.#script.nonce;
    script.setAttribute(this.#script.tokenAttribute, this.#token);
    script.textContent = this.#script.text;
    root.append(script);
    script.remove();
    this.#tell(page.defaultView ?? undefined, { type: "activate-velkrin-studio-recorder" });
  }

  /** Notes when the user has gone into a frame without a recorder. */
  followFocus(): void {
    const frame = document.activeElement;
    if (!this.#token || frame === this.#focused) return;
    this.#focused = frame;
    if (!(frame instanceof HTMLIFrameElement)) return;
    const page = frame.contentDocument;
    if (page && this.#withRecorder.has(page.documentElement)) return;
    // It may get its recorder now, but the click that has led there is missing.
    this.enter(frame);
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
