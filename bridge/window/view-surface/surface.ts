/// <reference lib="dom" />
import {
  type SurfaceMessage,
  type ViewNotice,
  viewSocketPath,
} from "#bridge/shared/embedded-view.ts";
import { openDropdown } from "./dropdown.ts";
import { forwardKeyboard } from "./keyboard.ts";
import { forwardPointer } from "./pointer.ts";

export interface SurfaceOptions {
  viewId: string;
  /** For screen readers. */
  label: string;
  /** Returns true to keep a key press from the page. */
  takesKey?(event: KeyboardEvent): boolean;
  onTitle?(title: string): void;
  /** The view has ended. */
  onEnd?(): void;
}

export interface ViewSurface {
  resize(width: number, height: number): void;
  focus(): void;
  remove(): void;
}

/** Fills `container`, a positioned element, with an embedded view that the user can operate. */
export function mountViewSurface(container: HTMLElement, options: SurfaceOptions): ViewSurface {
  const canvas = document.createElement("canvas");
  canvas.style.cssText = "position:absolute;inset:0;width:100%;height:100%";
  // Only a text field receives what is pasted or composed.
  const field = document.createElement("textarea");
  field.ariaLabel = options.label;
  // Invisible but still rendered, since an element with `display:none` could not take the focus.
  field.style.cssText = "position:absolute;width:1px;height:1px;opacity:0;pointer-events:none";
  container.append(canvas, field);

  // Ends the listeners that would outlive the removed elements: those on the document, the window
  // and the socket's close.
  const removal = new AbortController();
  const { signal } = removal;
  const socket = new WebSocket(viewSocketPath + options.viewId);
  // Messages sent while connecting wait for the open event and go out in their order, because
  // listeners run in the order they were added. Once the socket is closing, messages are dropped.
  const send = (message: SurfaceMessage) => {
    const write = () => socket.send(JSON.stringify(message));
    if (socket.readyState === WebSocket.OPEN) write();
    else if (socket.readyState === WebSocket.CONNECTING) socket.addEventListener("open", write);
  };
  // Where the user last pressed, relative to the canvas; `openDropdown` uses it to place the list.
  let lastPress = { x: 0, y: 0 };
  const focus = () => field.focus({ preventScroll: true });

  async function showFrame(picture: Blob): Promise<void> {
    try {
      const bitmap = await createImageBitmap(picture);
      // Assigning a canvas size clears the picture even if the value is the same, so it is set
      // only on a change.
      if (canvas.width !== bitmap.width) canvas.width = bitmap.width;
      if (canvas.height !== bitmap.height) canvas.height = bitmap.height;
      canvas.getContext("2d", { alpha: false })?.drawImage(bitmap, 0, 0);
      bitmap.close();
    } finally {
      // Sent even when the picture could not be decoded, so each frame received is answered.
      send({ type: "frame-shown" });
    }
  }

  function receive(notice: ViewNotice): void {
    switch (notice.type) {
      case "title":
        options.onTitle?.(notice.title);
        break;
      case "cursor":
        canvas.style.cursor = notice.cursor;
        break;
      case "copy":
        // A view whose field lacks the focus leaves the user's clipboard alone.
        if (document.activeElement === field) void navigator.clipboard.writeText(notice.text);
        break;
      case "dropdown":
        openDropdown(container, lastPress, notice, {
          onChoice: (index) => send({ type: "option-chosen", index }),
          onClose: focus,
        });
    }
  }

  socket.addEventListener("message", ({ data }: MessageEvent<Blob | string>) => {
    // Text messages are notices in JSON; binary ones are pictures, which a socket delivers as
    // `Blob` by default.
    if (typeof data === "string") receive(JSON.parse(data) as ViewNotice);
    else void showFrame(data);
  });
  // Listening for the close only after opening means that a connection that never came about does
  // not call `onEnd`.
  socket.addEventListener("open", () =>
    socket.addEventListener("close", () => options.onEnd?.(), { signal }),
  );
  // Its first report comes at once, while the socket is still connecting, and so waits in `send`.
  followDisplay(send, signal);
  forwardPointer(canvas, send, ({ x, y }) => {
    // Kept in the pixels of the pointer event, while the styles below need lengths before zoom: at
    // a zoom of 1.5, an x of 300 becomes 200px.
    lastPress = { x, y };
    // The candidates of an input method appear beside the field.
    field.style.left = `${x / container.currentCSSZoom}px`;
    field.style.top = `${y / container.currentCSSZoom}px`;
    // `forwardPointer` prevents the default of the press, so the browser would not move the focus
    // itself.
    focus();
  });
  forwardKeyboard(field, send, options.takesKey);

  return {
    resize: (width, height) => send({ type: "resize", width, height }),
    focus,
    remove() {
      // Aborting first takes away the close listener, so a removal by the owner is not reported
      // through `onEnd`.
      removal.abort();
      socket.close();
      // Empties the whole container, which also removes a dropdown that was appended later.
      container.replaceChildren();
    },
  };
}

/**
 * Reports visibility and pixel ratio once right away, then on each change until the signal aborts.
 */
function followDisplay(send: (message: SurfaceMessage) => void, signal: AbortSignal): void {
  const report = () =>
    send({ type: "display", isVisible: !document.hidden, pixelRatio: devicePixelRatio });
  document.addEventListener("visibilitychange", report, { signal });
  // Also fires when the window moves to a screen of another density.
  addEventListener("resize", report, { signal });
  report();
}
