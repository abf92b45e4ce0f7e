/// <reference lib="dom" />
// Runs in the own world of previewed apps, before their scripts. Their windows become plain ones,
// without tabs, and the host hears how each one was asked for.
import { windowFeatures } from "./settings.ts";

const openWindow = window.open.bind(window);

window.open = (url, name, features) => {
  const text = features ? `${features}` : "";
  document.dispatchEvent(new CustomEvent(windowFeatures, { detail: text }));
  return openWindow(url, name, `${text},popup`);
};

// Of these links the browser makes a window with tabs.
addEventListener("click", (event) => {
  const [link] = event.composedPath().filter((one) => one instanceof HTMLAnchorElement);
  if (event.defaultPrevented || event.button !== 0 || link?.target !== "_blank") return;
  if (!link.href || link.hasAttribute("download")) return;
  event.preventDefault();
  const isolation = ["noopener", "noreferrer"].filter((word) => link.relList.contains(word));
  if (isolation.length === 0 && !link.relList.contains("opener")) isolation.push("noopener");
  openWindow(link.href, "_blank", ["popup", ...isolation].join());
});
