import type { ChannelLists } from "./channel-lists.ts";
import type { MenuCommand } from "./shortcuts.ts";

/** The two scripts that run in each window page, and in its frames, before the page's own. */
export interface BridgeScripts {
  /** For a world that the page cannot reach. */
  isolated: string;
  /** For the page's own world. */
  main: string;
}

/** The scripts of the embedded browser. */
export interface ViewScripts {
  /** For the pages of embedded views. */
  viewPage: string;
  /** Declares `bundled`, the `PageActions` of such a page. */
  viewActions: string;
  /** For the windows that those pages open. */
  viewWindow: string;
}

/** What the host hands to the bridge script of each page. */
export interface BridgeSettings extends ChannelLists {
  /** Path of the WebSocket on the page's own origin. */
  socketPath: string;
}

/** What the bridge script tells the desktop layer, apart from the page's requests. */
export type PageNotice =
  // Only the page of a window has to do with these.
  /** Names the socket that belongs to this page. */
  | { type: "socket"; nonce: string }
  | { type: "focus"; hasFocus: boolean }
  /** The window has another size, or was hidden or shown. */
  | { type: "resize" }
  /** Files were dropped; the desktop layer answers with `deliverDrop`. */
  | { type: "drop"; count: number }
  // These come from frames as well.
  /** The user pressed the keys of a menu command. */
  | { type: "command"; command: MenuCommand }
  /** The user asked for a context menu. The word is the one under the pointer, in a text field. */
  | { type: "context-menu"; editable: boolean; selection: string; word?: string }
  /** The user chose an entry of the menu that `showMenu` rendered. */
  | { type: "menu-choice"; id: number }
  /** A frame is about to open a window, with this text of features. */
  | { type: "window-features"; features: string };

/** One row of a menu that the bridge script renders. */
export type MenuRow =
  | { type: "separator" }
  | { type: "item"; id: number; label: string; keys?: string; enabled: boolean }
  | { type: "submenu"; label: string; rows: MenuRow[] };

/** What the desktop layer calls in the bridge script's world. */
export interface BridgeCalls {
  showMenu(rows: MenuRow[]): void;
  /** Replaces the word for which the last context menu was asked. */
  replaceWord(word: string): void;
  /** Lets the page see the drop whose files have these paths. */
  deliverDrop(paths: string[]): void;
}

/** The events by which the page's world and the bridge script's world exchange packets. */
export const fromPage = "morvint-bridge:from-page";
export const toPage = "morvint-bridge:to-page";

/** The event by which the page's world learns the paths of the files that it is about to see. */
export const dropPaths = "morvint-bridge:drop-paths";

/** The event by which a frame tells the features of the window that it is about to open. */
export const windowFeatures = "morvint-bridge:window-features";
