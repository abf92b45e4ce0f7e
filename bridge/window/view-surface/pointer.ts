/// <reference lib="dom" />
import type { SurfaceMessage, ViewMouseInput, ViewPoint } from "#bridge/shared/embedded-view.ts";
import { modifiersOf } from "./modifiers.ts";

/** By `MouseEvent.button`. */
const buttonNames = ["left", "middle", "right", "back", "forward"] as const;

export function forwardPointer(
  canvas: HTMLCanvasElement,
  send: (message: SurfaceMessage) => void,
  onPress: (place: ViewPoint) => void,
): void {
  const forward = (event: MouseEvent, details: Omit<ViewMouseInput, "x" | "y" | "modifiers">) => {
    // Else the window would move its focus, scroll, or go back in its own history.
    event.preventDefault();
    const { left, top } = canvas.getBoundingClientRect();
    const place = { x: event.clientX - left, y: event.clientY - top };
    const input = { ...place, modifiers: modifiersOf(event), buttons: event.buttons, ...details };
    send({ type: "mouse", input });
    return place;
  };
  const click = (event: MouseEvent): Pick<ViewMouseInput, "button" | "clickCount"> => ({
    button: buttonNames[event.button] ?? "none",
    clickCount: event.detail,
  });

  // A selection goes on while the pointer is outside.
  canvas.addEventListener("pointerdown", ({ pointerId }) => canvas.setPointerCapture(pointerId));
  canvas.addEventListener("mousedown", (event) =>
    onPress(forward(event, { type: "mousePressed", ...click(event) })),
  );
  canvas.addEventListener("mouseup", (event) =>
    forward(event, { type: "mouseReleased", ...click(event) }),
  );
  canvas.addEventListener("mousemove", (event) =>
    forward(event, { type: "mouseMoved", button: event.buttons & 1 ? "left" : "none" }),
  );
  canvas.addEventListener(
    "wheel",
    (event) => forward(event, { type: "mouseWheel", deltaX: event.deltaX, deltaY: event.deltaY }),
    { passive: false },
  );
  // The page receives the click, and may show a menu of its own.
  canvas.addEventListener("contextmenu", (event) => event.preventDefault());
}
