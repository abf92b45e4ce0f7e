/*
 * Shows a view in a desktop window of its own: a wrapper page is served under a path made from the
 * view's id, and a window is opened on that path. The call stays pending until the window closes
 * or crashes or the view is destroyed, then closes the window and stops serving the page.
 */
import { viewWindowPath } from "../server/paths.ts";
import type { View } from "./view.ts";
import type { ViewServices } from "./views.ts";

const size = { width: 900, height: 720 };

/** Shows a page that another page has opened, such as a sign-in. Returns when either side closes. */
export async function showInOwnWindow(
  view: View,
  { server, scripts, openWindow }: ViewServices,
): Promise<void> {
  if (view.isDestroyed()) return;
  // Whichever side ends first settles this, and later calls of `resolve` change nothing.
  const { promise: closed, resolve } = Promise.withResolvers<unknown>();
  view.on("destroyed", () => resolve(null));
  const path = viewWindowPath + view.id;
  const removePage = server.serveLayerPage(path, {
    html: `<!doctype html><title>Loading…</title><body data-view="${view.id}" style="position:fixed;inset:0;margin:0"><script>${scripts.viewWindow}</script>`,
  });
  try {
    const { id: targetId, browser, session, events, begin } = await openWindow(path);
    events.on("closed", () => resolve(null));
    events.on("crashed", resolve);
    const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId });
    await browser.send("Browser.setWindowBounds", { windowId, bounds: size });
    begin();
    await session.send("Runtime.runIfWaitingForDebugger");
    await closed;
    // The user may have closed it already.
    await browser.send("Target.closeTarget", { targetId }).catch(() => {});
  } finally {
    // Runs also when the window fails to open, so the path is not served for good.
    removePage();
  }
}
