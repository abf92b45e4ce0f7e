import type { ProtocolSession } from "../browser/protocol-client.ts";

/** Asks `mayOpen` about every document that a page is about to load, before anything is sent. */
export async function guardNavigation(
  session: ProtocolSession,
  mayOpen: (document: { url: string; frameId: string }) => boolean,
): Promise<void> {
  session.on("Fetch.requestPaused", ({ requestId, request, frameId }) => {
    // The page stays as it is when its navigation is aborted.
    const answer = mayOpen({ url: request.url, frameId })
      ? session.send("Fetch.continueRequest", { requestId })
      : session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    // The page may have gone elsewhere meanwhile.
    answer.catch(() => {});
  });
  await session.send("Fetch.enable", {
    patterns: [{ urlPattern: "*", resourceType: "Document" }],
  });
}
