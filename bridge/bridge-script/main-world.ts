/// <reference lib="dom" />
// Runs in the page's own world, before its scripts, and gives it `hostBridge` and nothing else.
// Frames, where previewed apps run, get no bridge.
import type { LocaleFacts } from "../shared/office/locale-facts.ts";
import type { HostBridge } from "../window/host-bridge.ts";
import { limitLoggedLines } from "./frame-console.ts";
import { endMessageLoops, printOnlyForUser, reportRefusedScripts } from "./frame-dialogs.ts";
import { refusePdfScripts } from "./frame-pdf.ts";
import { openPlainWindows } from "./frame-windows.ts";
import { closeWebRtc } from "./frame-web-rtc.ts";
import { createPageIpc } from "./page-ipc.ts";
import { dropPaths, fromPage, toPage } from "./settings.ts";

/** Stands before this script, written by the host. */
declare const localeFacts: LocaleFacts | undefined;

function createHostBridge(): HostBridge {
  const { ipc, receive } = createPageIpc((packet) =>
    document.dispatchEvent(new CustomEvent(fromPage, { detail: packet, cancelable: true })),
  );
  document.addEventListener(toPage, (event) => receive((event as CustomEvent<Uint8Array>).detail));
  return { ipc, zoom, filePaths: { getPathForFile: rememberDrops() }, localeFacts };
}

const zoom: HostBridge["zoom"] = {
  setZoomFactor(factor) {
    const { style } = document.documentElement;
    style.zoom = String(factor);
    // For lengths that follow the height of the window, which the zoom leaves as it is.
    style.setProperty("--zoom", String(factor));
  },
  getZoomFactor: () => Number(document.documentElement.style.zoom) || 1,
};

/** The paths arrive just before the drop to which they belong. */
function rememberDrops(): (file: File) => string {
  const known = new WeakMap<File, string>();
  let arrived: string[] = [];
  document.addEventListener(dropPaths, (event) => {
    arrived = (event as CustomEvent<string[]>).detail;
  });
  addEventListener(
    "drop",
    ({ dataTransfer }) => {
      [...(dataTransfer?.files ?? [])].forEach((file, index) =>
        known.set(file, arrived[index] ?? ""),
      );
      arrived = [];
    },
    { capture: true },
  );
  return (file) => known.get(file) ?? "";
}

if (window === window.top) globalThis.hostBridge = Object.freeze(createHostBridge());
else {
  limitLoggedLines();
  closeWebRtc();
  refusePdfScripts();
  openPlainWindows();
  printOnlyForUser();
  endMessageLoops();
  reportRefusedScripts();
}
