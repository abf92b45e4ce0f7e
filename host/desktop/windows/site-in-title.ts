import type { ProtocolSession } from "../browser/protocol-client.ts";

/**
 * In a window without an address field, only the title tells whose page this is: any page could else
 * pass for a window of ours and ask for a key. Call this before the window's page runs.
 */
export function showSiteInTitle(session: ProtocolSession): void {
  for (const command of [
    session.send("Page.enable"),
    session.send("Page.addScriptToEvaluateOnNewDocument", {
      source: `(${nameSite})()`,
      worldName: "title",
      // An empty window keeps its first document, into which its opener writes.
      runImmediately: true,
    }),
  ])
    // The window may have gone again.
    command.catch(() => {});
}

const nameSite = `function () {
  if (top !== self) return;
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
