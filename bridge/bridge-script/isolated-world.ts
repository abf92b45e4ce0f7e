/// <reference lib="dom" />
// Runs before the page, and before each frame in it, in a world that they cannot reach. In the
// window's own page it also holds the socket to the host and decides what passes.
import { readPacket } from "../shared/transport/packet.ts";
import { followContextMenu } from "./context-menu.ts";
import { holdDrops } from "./drops.ts";
import { createGate } from "./gate.ts";
import { guardKeys } from "./keys.ts";
import { openMenu } from "./menu.ts";
import { guardLinkClicks, guardWheelZoom } from "./pointer.ts";
import {
  type BridgeCalls,
  type BridgeSettings,
  fromPage,
  type PageNotice,
  toPage,
  windowFeatures,
} from "./settings.ts";
import { connectSocket } from "./socket.ts";
import { followWindow } from "./window-state.ts";

/** Stands before this script, written by the host. */
declare const bridgeSettings: BridgeSettings;
/** Reaches the desktop layer from this world only, which sees the frame that calls. */
declare const notifyHost: (notice: string) => void;
declare global {
  var bridgeCalls: BridgeCalls;
}

const notify = (notice: PageNotice) => notifyHost(JSON.stringify(notice));

const isWindowPage = window === window.top;
guardKeys(notify, isWindowPage);
guardWheelZoom();
const menuPlace = followContextMenu(notify);
globalThis.bridgeCalls = {
  showMenu: (rows) =>
    openMenu({ ...menuPlace(), rows, onChoice: (id) => notify({ type: "menu-choice", id }) }),
  replaceWord: (text) => menuPlace().word?.replace(text),
  deliverDrop: isWindowPage ? holdDrops(notify) : () => {},
};
if (isWindowPage) {
  // The window was opened under an address of its own, which concerns nobody any more.
  if (location.search.startsWith("?window=")) history.replaceState(null, "", location.pathname);
  followWindow(notify);
  guardLinkClicks();
  openBridge();
} else {
  // The preview can't see where a link of the app has led. The browser adds the page's origin to the message.
  if (parent === top && /^https?:$/.test(location.protocol))
    parent.postMessage({ type: "morvint-page-begins" }, "*");
  document.addEventListener(windowFeatures, (event) =>
    notify({ type: "window-features", features: (event as CustomEvent<string>).detail }),
  );
}

function openBridge(): void {
  const gate = createGate(bridgeSettings);
  const socket = connectSocket({
    path: bridgeSettings.socketPath,
    announce: (nonce) => notify({ type: "socket", nonce }),
    onPacket(packet) {
      if (gate.mayEnter(readPacket(packet)))
        document.dispatchEvent(new CustomEvent(toPage, { detail: packet }));
    },
  });
  document.addEventListener(fromPage, (event) => {
    const packet = (event as CustomEvent<Uint8Array>).detail;
    const head = readPacket(packet);
    // A cancelled event tells the caller at once that the channel is refused.
    if (!gate.mayLeave(head)) event.preventDefault();
    else if (head.kind !== "listen") socket.send(packet);
  });
}
