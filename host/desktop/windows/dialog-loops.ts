import { createLogger } from "#host/base/logging.ts";
import type { ProtocolSession } from "../browser/protocol-client.ts";
import type { Target } from "./target.ts";

const logger = createLogger("desktop");

/**
 * How many may follow each other, and how soon. Many apps ask several times in a row, so only those messages count
 * that the user closes at once; the bridge script lets as many through. A print dialog counts however long he
 * has looked at it.
 */
const usual = {
  messages: { most: 10, withinMs: 2_000 },
  // The browser takes a second to draw one.
  printing: { most: 2, withinMs: 3_000 },
};

/**
 * The bridge script keeps a previewed app from covering the window with one dialog after the other. But a frame
 * without an origin, whose text stands in the page around it, has a process of its own for which the browser
 * does not wait until our scripts are there. Where its dialogs follow each other, and the user has clicked
 * nothing but these, its page ends.
 */
export function endDialogLoops(
  { session, events }: Target,
  /** Those with a process of their own. */
  frames: ReadonlyMap<string, ProtocolSession>,
  /** The browser does not tell which frame prints, so all of the app ends. Its preview tells that. */
  appPages: () => ProtocolSession[],
): void {
  let messageOpenedAt = -Infinity;
  let hastyDialogs = 0;
  const isLoop = async (msSinceFormer: number, { most, withinMs }: typeof usual.messages) => {
    const isHasty = msSinceFormer < withinMs;
    const expression = "navigator.userActivation.isActive";
    const { result } = await session.send("Runtime.evaluate", { expression });
    hastyDialogs = isHasty && result.value === false ? hastyDialogs + 1 : 0;
    if (hastyDialogs <= most) return false;
    logger.warn("A page has opened one dialog after the other, and was ended.");
    return true;
  };
  const crash = (page: ProtocolSession) => void page.send("Page.crash").catch(() => {});

  session.on("Page.javascriptDialogOpening", ({ frameId }) => {
    const frame = frames.get(frameId);
    if (!frame) return;
    const msSinceFormer = performance.now() - messageOpenedAt;
    messageOpenedAt = performance.now();
    const endLoop = async () => {
      if (!(await isLoop(msSinceFormer, usual.messages))) return;
      // The frame ends as soon as it goes on. A message that outlives it would take the browser along.
      crash(frame);
      await session.send("Page.handleJavaScriptDialog", { accept: false });
    };
    endLoop().catch(() => {});
  });
  events.on("print-dialog", (msSinceFormer) => {
    isLoop(msSinceFormer, usual.printing)
      .then((mustEnd) => mustEnd && appPages().forEach(crash))
      .catch(() => {});
  });
}
