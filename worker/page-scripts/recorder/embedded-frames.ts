import type { RecordedAction, RecorderLocator } from "#bridge/shared/recorder/records.ts";
import type { RecorderCommand } from "#bridge/shared/preview-page/messages.ts";
import { allElements } from "./elements.ts";
import { selectorFor } from "./locator.ts";
import type { Steps } from "./steps.ts";

/** Nothing tells a page that the focus has gone from one of its frames to another, or that one was written anew. */
const pollMs = 200;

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
  /**
   * Whether a recorder runs in a frame, by the root of its document: an app may write another document
   * into the same frame.
   */
  readonly #hasRecorder = new WeakMap<Element, boolean>();
  #token: string | undefined;
  #poll: ReturnType<typeof setInterval> | undefined;
  #focused: Element | null = null;

  constructor(steps: Steps, script: OwnScript) {
    this.#steps = steps;
    this.#script = script;
    window.addEventListener("message", (event: MessageEvent<FrameMessage>) => this.#receive(event));
  }

  arm(token: string): void {
    this.#token = token;
    this.#focused = document.activeElement;
    this.#poll = setInterval(() => this.follow(), pollMs);
    this.#tellAll({ type: "activate-velkrin-studio-recorder" });
    this.#enterAll();
  }

  disarm(): void {
    clearInterval(this.#poll);
    this.#tellAll({ type: "deactivate-velkrin-studio-recorder" });
    this.#token = undefined;
  }

  /** A press on the button of an editor ends what is typed in its frame, which may keep the focus. */
  settle(): void {
    this.#tellAll({ type: "flush-velkrin-studio-recorder", requestId: "" });
  }

  #tellAll(command: RecorderCommand): void {
    for (let index = 0; index < window.length; index++) this.#tell(window[index], command);
  }

  /** A page of another origin never receives the token. Some editors replace the functions of theirs. */
  #tell(frame: Window | undefined, command: RecorderCommand): void {
    const options: WindowPostMessageOptions = { targetOrigin: location.origin };
    if (frame) window.postMessage.call(frame, { ...command, token: this.#token }, options);
  }

  #receive(event: MessageEvent<FrameMessage>): void {
    const { source, data, origin } = event;
    const frame = source && source !== window && origin === location.origin && findFrame(source);
    if (!frame) return;
    if (data?.type === "velkrin-studio-recorder-initialized") {
      if (frame.contentDocument) this.#hasRecorder.set(frame.contentDocument.documentElement, true);
      if (this.#token) this.#tell(source as Window, { type: "activate-velkrin-studio-recorder" });
    }
    if (data?.type === "velkrin-studio-recorder-action" && data.action && this.#token)
      this.#steps.post(inFrame(data.action, selectorFor(frame)));
  }

  /**
   * Many editors write their text into an empty page of their own. No server has sent that, so it gets
   * its recorder here, and again after it was written anew.
   */
  #enterAll(): void {
    for (const frame of allElements()) if (frame instanceof HTMLIFrameElement) this.#enter(frame);
  }

  #enter(frame: HTMLIFrameElement): void {
    const address = frame.getAttribute("src") ?? "";
    const isServed = address !== "" && !/^(about|blob|javascript):/i.test(address);
    const page = isServed ? undefined : frame.contentDocument;
    const root = page?.documentElement;
    if (!this.#token || !root || this.#hasRecorder.has(root)) return;
    const script = Object.assign(page.createElement("script"), { panel: window });
    script.nonce = this.#script.nonce;
    script.setAttribute(this.#script.tokenAttribute, this.#token);
    script.textContent = this.#script.text;
    root.append(script);
    script.remove();
    // The script takes its token away as it starts. Some pages let none start.
    this.#hasRecorder.set(root, !script.hasAttribute(this.#script.tokenAttribute));
    this.#tell(page.defaultView ?? undefined, { type: "activate-velkrin-studio-recorder" });
  }

  /** Goes into new frames, and notes when the user has gone into one that can have no recorder. */
  follow(): void {
    if (!this.#token) return;
    this.#enterAll();
    const frame = document.activeElement;
    if (frame === this.#focused) return;
    this.#focused = frame;
    if (!(frame instanceof HTMLIFrameElement)) return;
    const page = frame.contentDocument;
    if (page && this.#hasRecorder.get(page.documentElement)) return;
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
