import { setTimeout as wait } from "node:timers/promises";
import { errorMessage } from "#bridge/shared/errors.ts";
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

const crash = (page: ProtocolSession) => void page.send("Page.crash").catch(() => {});

/** The browser refuses that while the page is going elsewhere, as for each link. Without scripts it opens no more. */
async function crashOnceLoaded(page: ProtocolSession): Promise<void> {
  await page.send("Emulation.setScriptExecutionDisabled", { value: true });
  for (let tries = 0; tries < 50; tries++) {
    try {
      await page.send("Page.crash");
      return;
    } catch (error) {
      if (!errorMessage(error).includes("pending navigations")) return;
    }
    await wait(100);
  }
}

/** What the browser opens itself. */
const ownSchemes = /^(?:https?|about|blob|data|filesystem|javascript|chrome[\w-]*):/i;
/** Some apps open a link for each of many customers at once. The browser asks only for the first. */
const linkLoop = { most: 10, betweenMs: [50, 1_000] } as const;

/**
 * For a link to another program, such as "mailto:", the browser asks in a dialog that covers the window: once after
 * each click or key, wherever that was. A page that opens them without end would leave the user nothing else to click.
 */
export function endProgramLinkLoops(page: ProtocolSession): void {
  const { most, betweenMs } = linkLoop;
  let [openedAt, links] = [-Infinity, 0];
  page.on("Page.frameStartedNavigating", ({ url }) => {
    const pause = performance.now() - openedAt;
    if (ownSchemes.test(url) || pause < betweenMs[0]) return;
    openedAt = performance.now();
    links = pause < betweenMs[1] ? links + 1 : 0;
    if (links !== most) return;
    logger.warn("A page has opened links to other programs without end, and was ended.");
    crashOnceLoaded(page).catch(() => {});
  });
}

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
