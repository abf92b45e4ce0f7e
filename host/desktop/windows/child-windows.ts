import type { Protocol } from "devtools-protocol/types/protocol.d.ts";
import type { ProtocolSession } from "../browser/protocol-client.ts";
import type { WindowOpenRequest } from "../types.ts";

type OpenEvent = Protocol.Page.WindowOpenEvent;

/** What one page and its frames ask for when they open windows. */
export class ChildWindows {
  #latest: { session: ProtocolSession; event: OpenEvent } | null = null;
  // The browser's own event leaves out every feature that it does not know.
  #features = "";

  follow(session: ProtocolSession): void {
    session.on("Page.windowOpen", (event) => {
      this.#latest = { session, event };
    });
  }

  /** The text with which the next window is asked for. */
  noteFeatures(features: string): void {
    this.#features = features;
  }

  /** The request behind the window that has just arrived; each is answered once. */
  async takeRequest(openerFrameId: string | undefined): Promise<WindowOpenRequest | null> {
    const latest = this.#latest;
    const features = this.#features;
    this.#latest = null;
    this.#features = "";
    if (!latest) return null;
    const { session, event } = latest;
    const { frameTree } = await session.send("Page.getFrameTree");
    const opener = framesOf(frameTree).find(({ id }) => id === openerFrameId);
    return {
      url: event.url,
      frameName: event.windowName,
      features,
      referrer: opener?.url ?? "",
    };
  }
}

function framesOf({ frame, childFrames = [] }: Protocol.Page.FrameTree): Protocol.Page.Frame[] {
  return [frame, ...childFrames.flatMap(framesOf)];
}
