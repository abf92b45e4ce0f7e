import type { ProtocolClient, ProtocolSession } from "../browser/protocol-client.ts";

/**
 * Calls `prepare` for every frame of the page that has a process of its own, also inside of other
 * frames, before its document runs. Previewed apps live in such frames.
 */
export async function followFrames(
  browser: ProtocolClient,
  session: ProtocolSession,
  prepare: (frame: ProtocolSession) => Promise<unknown>,
  /** Gets those that there are, by their ids. */
  frames = new Map<string, ProtocolSession>(),
): Promise<void> {
  session.on("Target.detachedFromTarget", ({ targetId = "" }) => frames.delete(targetId));
  session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
    const frame = browser.session(sessionId);
    if (targetInfo.type === "worker") {
      void frame.send("Runtime.runIfWaitingForDebugger").catch(() => {});
      return;
    }
    frames.set(targetInfo.targetId, frame);
    Promise.all([
      prepare(frame),
      followFrames(browser, frame, prepare, frames),
      frame.send("Runtime.runIfWaitingForDebugger"),
    ]).catch(() => {
      // The frame has gone again.
    });
  });
  await session.send("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    // Workers wait as well, and one that nobody knows would wait for ever.
    filter: [{ type: "iframe" }, { type: "worker" }],
  });
}
