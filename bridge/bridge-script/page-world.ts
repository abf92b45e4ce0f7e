/// <reference lib="dom" />
// Runs in the page's own world, before its scripts, and gives it `hostBridge` and nothing else.
import type { HostBridge } from "../window/host-bridge.ts";
import { createPageIpc } from "./host-bridge.ts";
import { fromPage, toPage } from "./settings.ts";

if (window === window.top) {
  const { ipc, receive } = createPageIpc((packet) =>
    document.dispatchEvent(new CustomEvent(fromPage, { detail: packet, cancelable: true })),
  );
  document.addEventListener(toPage, (event) => {
    receive((event as CustomEvent<Uint8Array>).detail);
  });

  const hostBridge: HostBridge = {
    ipc,
    zoom: {
      setZoomFactor(factor) {
        const { style } = document.documentElement;
        style.zoom = String(factor);
        // Lengths that follow the window's height have to be divided by it.
        style.setProperty("--zoom", String(factor));
      },
      getZoomFactor: () => Number(document.documentElement.style.zoom) || 1,
    },
    filePaths: { getPathForFile: () => "" },
  };
  Object.defineProperty(globalThis, "hostBridge", { value: Object.freeze(hostBridge) });
}
