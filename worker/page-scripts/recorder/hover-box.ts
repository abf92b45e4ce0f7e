import { viewportBox } from "../dom.ts";

export const hoverBoxClass = "__velkrin_studio_recorder_overlay__";

const box = document.createElement("div");
box.className = hoverBoxClass;
Object.assign(box.style, {
  position: "fixed",
  boxSizing: "border-box",
  pointerEvents: "none",
  zIndex: "2147483647",
  border: "2px solid #a855f7",
  background: "rgba(168,85,247,0.08)",
  borderRadius: "3px",
});

/** Marks the element that a click would be recorded for. */
export function showHoverBox(element: Element): void {
  for (const [side, pixels] of Object.entries(viewportBox(element)))
    box.style.setProperty(side, `${pixels}px`);
  // Outside the body, where it would count in the CSS paths of the app's own elements.
  if (!box.isConnected) document.documentElement.append(box);
}

export function removeHoverBox(): void {
  box.remove();
}
