import type { ProtocolSession } from "../browser/protocol-client.ts";

interface RequestedDocument {
  url: string;
  frameId: string;
  /** Empty where the page before keeps its address to itself. */
  referrer: string;
}

/**
 * Asks `judge` about every document that a page is about to load, before anything is sent. It may name another
 * address, which then also gets the form that was sent.
 */
export async function guardNavigation(
  session: ProtocolSession,
  judge: (document: RequestedDocument) => boolean | string,
): Promise<void> {
  const send = (requestId: string, verdict: boolean | string) => {
    if (verdict === true) return session.send("Fetch.continueRequest", { requestId });
    // The page stays as it is when its navigation is aborted.
    if (verdict === false)
      return session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    const responseHeaders = [{ name: "Location", value: verdict }];
    return session.send("Fetch.fulfillRequest", { requestId, responseCode: 307, responseHeaders });
  };
  session.on("Fetch.requestPaused", ({ requestId, request, frameId, resourceType }) => {
    const { url, headers } = request;
    // A frame that asks for no more passwords has everything pass here.
    const isDocument = resourceType === "Document";
    const verdict = !isDocument || judge({ url, frameId, referrer: headers.Referer ?? "" });
    send(requestId, verdict).catch(() => {
      // The page may have gone elsewhere meanwhile.
    });
  });
  await session.send("Fetch.enable", {
    patterns: [{ urlPattern: "*", resourceType: "Document" }],
  });
}
