import type { ProtocolSession } from "../browser/protocol-client.ts";

/**
 * In a window without an address field, only the title tells whose page this is: any page could else
 * pass for a window of ours and ask for a key.
 */
export async function showSiteInTitle(session: ProtocolSession): Promise<void> {
  const show = async (frameId: string) => {
    const world = await session.send("Page.createIsolatedWorld", { frameId, worldName: "title" });
    const contextId = world.executionContextId;
    await session.send("Runtime.evaluate", { expression: `(${nameSite})()`, contextId });
  };
  session.on("Page.frameNavigated", ({ frame }) => {
    // The next page may have come already, and is shown the same way.
    if (!frame.parentId) show(frame.id).catch(() => {});
  });
  const [{ frameTree }] = await Promise.all([
    session.send("Page.getFrameTree"),
    session.send("Page.enable"),
  ]);
  // An empty window goes nowhere: its opener writes into it.
  await show(frameTree.frame.id);
}

const nameSite = `function () {
  const site = URL.parse(origin)?.host ?? location.protocol;
  const ownTitle = () => (document.title === site ? "" : document.title.replaceAll(site + " – ", ""));
  const show = () => {
    const title = [site, ownTitle()].filter(Boolean).join(" – ");
    if (document.title !== title) document.title = title;
  };
  const observer = new MutationObserver(show);
  const follow = () => {
    observer.observe(document, { subtree: true, childList: true, characterData: true });
    show();
  };
  follow();
  // The title stands on the paper, and names the file of a PDF.
  addEventListener("beforeprint", () => {
    observer.disconnect();
    document.title = ownTitle();
  });
  addEventListener("afterprint", follow);
}`;
