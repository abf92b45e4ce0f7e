// Keeps the panel in step with the page's address, and reports the page's errors.
import { onPanelMessages, postToPanel } from "../panel.ts";
import { keepCookies } from "./cookies.ts";
import { openNewerDatabases } from "./databases.ts";
import { reportErrorOverlays } from "./error-overlay.ts";
import { reportErrors } from "./errors.ts";
import { reportFailedModules } from "./failed-modules.ts";
import { reportHotUpdates } from "./hot-updates.ts";
import { canStore } from "./kept-entries.ts";
import { keepStores } from "./kept-stores.ts";
import { goOnLooking } from "./look.ts";
import { reportMessageBoxes } from "./message-boxes.ts";
import { reportNavigation } from "./navigation.ts";
import { changedAt, isBeginning, keepStoredLists } from "./stored-lists.ts";
import { keepTypedFields } from "./typed-fields.ts";

// Windows that the app opens have the same databases and entries.
openNewerDatabases();
/**
 * Does nothing until keepStoredLists puts its own function here. keepStores gets an arrow that
 * reads this variable at each call, so it reaches the later function; judgeSoon passed directly
 * would stay the empty one.
 */
let judgeSoon = () => {};
if (canStore()) keepStores(changedAt, isBeginning, () => judgeSoon());
if (canStore() && !goOnLooking()) judgeSoon = keepStoredLists();
// A page that is not in a frame is its own parent, so there the reports and the answer to the
// panel are left out. What concerns storage stands above, as it also holds in such windows.
if (window.parent !== window) {
  console.debug("velkrin-studio-shim.js loaded, version 0.6.0");
  keepCookies();
  keepTypedFields();
  reportNavigation();
  reportMessageBoxes();
  reportErrors();
  reportErrorOverlays();
  reportFailedModules();
  reportHotUpdates();
  onPanelMessages({
    "morvint-does-page-respond": () => postToPanel({ type: "morvint-page-responds" }),
  });
}
