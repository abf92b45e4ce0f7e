// Lets the user point at components of the page and select them.
import { shortcutKey } from "#bridge/shared/shortcut-key.ts";
import { onPanelMessages, postToPanel } from "../panel.ts";
import { announceReadiness } from "./readiness.ts";
import { ComponentSelector } from "./selector.ts";

const selector = new ComponentSelector();
const isMac = navigator.platform.toUpperCase().includes("MAC");

onPanelMessages({
  "activate-velkrin-studio-component-selector": () => selector.setPicking(true),
  "deactivate-velkrin-studio-component-selector": () => selector.setPicking(false),
  "clear-velkrin-studio-component-overlays": () => selector.restore([]),
  "restore-velkrin-studio-component-overlays": ({ componentIds }) => selector.restore(componentIds),
  "remove-velkrin-studio-component-overlay": ({ componentId }) => selector.removeById(componentId),
  "update-velkrin-studio-overlay-positions": () => selector.reposition(),
  "update-component-coordinates": ({ coordinates }) => (selector.editorAnchor = coordinates),
});

// In the capture phase, these come before the app's own listeners and see inner elements scroll.
window.addEventListener("mousemove", (event) => selector.onMouseMove(event), true);
for (const type of ["pointerdown", "mousedown", "pointerup", "mouseup"] as const)
  window.addEventListener(type, (event) => selector.onPress(event), true);
window.addEventListener("click", (event) => selector.onClick(event), true);
window.addEventListener("scroll", () => selector.reposition(), true);
window.addEventListener("resize", () => selector.reposition());
// A picture gets its size only with its file.
document.addEventListener("load", () => selector.reposition(), true);
// The app may render anew at any time, and does so when its code changes.
new MutationObserver(() => selector.reposition()).observe(document, {
  subtree: true,
  childList: true,
});
window.addEventListener("keydown", forwardShortcut, true);
// Last of all listeners, since an app may have a use of its own for the keys.
window.addEventListener(
  "keydown",
  () => {
    window.removeEventListener("keydown", reloadByShortcut);
    window.addEventListener("keydown", reloadByShortcut);
  },
  true,
);
document.addEventListener(
  "mouseleave",
  (event) => event.relatedTarget ?? selector.hover(null),
  true,
);
announceReadiness();

/** The window does not receive the keys that are pressed in its frame. */
function forwardShortcut(event: KeyboardEvent): void {
  const { target } = event;
  if (
    target instanceof HTMLElement &&
    (target.isContentEditable || target.matches("input, textarea"))
  )
    return;
  if (!event.shiftKey || !isCommand(event, "c")) return;
  event.preventDefault();
  postToPanel({ type: "velkrin-studio-select-component-shortcut" });
}

/** The browser would load the whole window anew. */
function reloadByShortcut(event: KeyboardEvent): void {
  if (event.defaultPrevented || !isCommand(event, "r")) return;
  event.preventDefault();
  location.reload();
}

const isCommand = (event: KeyboardEvent, key: string) =>
  (isMac ? event.metaKey : event.ctrlKey) && shortcutKey(event) === key;
