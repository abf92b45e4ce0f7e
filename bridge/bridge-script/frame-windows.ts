/// <reference lib="dom" />
import { asksForNewWindow } from "./pointer.ts";
import { windowFeatures } from "./settings.ts";

/**
 * Makes the windows of a previewed app plain ones, without tabs, and tells the host how each one
 * was asked for.
 */
export function openPlainWindows(): void {
  const openWindow = window.open.bind(window);
  window.open = (url, name, features = "") => {
    document.dispatchEvent(new CustomEvent(windowFeatures, { detail: features }));
    return openWindow(url, name, `${features},popup`);
  };

  // The browser itself would open such a link in a window with tabs.
  const openLink = (event: MouseEvent) => {
    const link = event.composedPath().find((one) => one instanceof HTMLAnchorElement);
    if (event.defaultPrevented || !link?.href || link.hasAttribute("download")) return;
    if (!asksForNewWindow(event) && (event.button !== 0 || link.target !== "_blank")) return;
    event.preventDefault();
    const { relList } = link;
    const isolation = relList.contains("noreferrer")
      ? ",noreferrer"
      : relList.contains("opener")
        ? ""
        : ",noopener";
    // After the click: during it, its modifiers would count for more than "popup".
    setTimeout(() => openWindow(link.href, "_blank", `popup${isolation}`));
  };
  addEventListener("click", openLink);
  addEventListener("auxclick", openLink);
}
