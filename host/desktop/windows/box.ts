/*
 * Shows a message box and waits for what ends it first: a text that its page posts, the window
 * closing or crashing, or the abort signal. The last three give null. Each box has a random path
 * of its own, served just as long as the box is open.
 */
import { randomUUID } from "node:crypto";
import { untilAborted } from "#host/base/time-limit.ts";
import type { BrowserKeeper } from "../browser/browser-keeper.ts";
import type { PageServer } from "../server/page-server.ts";
import { boxPath } from "../server/paths.ts";
import type { OpenBox } from "../types.ts";
import type { Bounds } from "./place.ts";
import { BrowserWindow } from "./window.ts";

/**
 * Without the escape, a title that contains "</script>" would end the script early. `answer` posts
 * to the page's own address, where `onPost` takes the text.
 */
const script = (title: string) => `<script>
  document.title = ${JSON.stringify(title).replaceAll("<", "\\u003c")};
  const answer = (text) => fetch(location.href, { method: "POST", body: text });
</script>`;

/** Message boxes are small windows with a page that the layer's own server gives. */
export function createBoxes(browser: BrowserKeeper, server: PageServer): OpenBox {
  return async ({ title, width, height, html, over, signal }) => {
    const path = boxPath + randomUUID();
    const { promise, resolve } = Promise.withResolvers<string | null>();
    const remove = server.serveLayerPage(path, {
      html: `<!doctype html>${script(title)}${html}`,
      onPost: resolve,
    });
    try {
      const target = await browser.openWindow(path);
      const { session } = target;
      // Only the first `resolve` counts, so a window that closes after an answer does not turn it
      // into null.
      target.events.on("closed", () => resolve(null));
      target.events.on("crashed", () => resolve(null));
      const { windowId } = await browser.send("Browser.getWindowForTarget", {
        targetId: target.id,
      });
      // Without such a window only the size is set, and the position is left to the browser.
      const around = over instanceof BrowserWindow ? await over.bounds() : null;
      await browser.send("Browser.setWindowBounds", {
        windowId,
        bounds: { width, height, ...(around && middleOf(around, width, height)) },
      });
      target.begin();
      // The page has been waiting until now, so it does not run before the window has its bounds
      // and the listeners are in place.
      await session.send("Runtime.runIfWaitingForDebugger");
      const answer = await (signal ? untilAborted(promise, signal).catch(() => null) : promise);
      // The user may have closed it already.
      await browser.send("Target.closeTarget", { targetId: target.id }).catch(() => {});
      return answer;
    } finally {
      remove();
    }
  };
}

/**
 * A box of 400 by 200 over a window of 1200 by 800 at (100, 50) goes to (500, 350). A box larger
 * than the window sticks out equally on both sides.
 */
function middleOf(around: Bounds, width: number, height: number) {
  const { left = 0, top = 0, width: outerWidth = 0, height: outerHeight = 0 } = around;
  return {
    left: Math.round(left + (outerWidth - width) / 2),
    top: Math.round(top + (outerHeight - height) / 2),
  };
}
