/// <reference lib="dom" />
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

  // Of these links the browser would make a window with tabs.
  addEventListener("click", (event) => {
    const link = event.composedPath().find((one) => one instanceof HTMLAnchorElement);
    if (event.defaultPrevented || !link?.href || link.target !== "_blank") return;
    if (link.hasAttribute("download")) return;
    event.preventDefault();
    const { relList } = link;
    const isolation = relList.contains("noreferrer")
      ? ",noreferrer"
      : relList.contains("opener")
        ? ""
        : ",noopener";
    openWindow(link.href, "_blank", `popup${isolation}`);
  });
}
