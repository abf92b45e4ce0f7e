import { isDeepStrictEqual } from "node:util";
import { createLogger } from "#host/base/logging.ts";
import type { ProtocolSession } from "../browser/protocol-client.ts";

const logger = createLogger("desktop");

const pictureFormat = { format: "jpeg", quality: 85 } as const;

export interface CastSettings {
  width: number;
  height: number;
  /** Pixels of a picture for one CSS pixel. */
  pixelRatio: number;
  /** Else the page learns that nobody sees it. */
  isAwake: boolean;
  /** For pictures. */
  isWatched: boolean;
}

/** Sizes a page, and delivers a picture whenever it changes while somebody watches. */
export class Screencast {
  readonly #page: ProtocolSession;
  // Without a size, the agent would find nothing visible in a page that no panel has shown yet.
  #wanted: CastSettings = {
    width: 1280,
    height: 800,
    pixelRatio: 1,
    isAwake: true,
    isWatched: false,
  };
  #applied: CastSettings | null = null;
  #queue = Promise.resolve();

  constructor(page: ProtocolSession, onPicture: (picture: Buffer) => void) {
    this.#page = page;
    page.on("Page.screencastFrame", ({ data, sessionId }) => {
      // At once: while the browser waits for this it drops pictures, and one may be the last.
      page.send("Page.screencastFrameAck", { sessionId }).catch(() => {});
      onPicture(Buffer.from(data, "base64"));
    });
  }

  get pixelRatio(): number {
    return this.#wanted.pixelRatio;
  }

  /** Changes that arrive while the browser is busy are applied together. Never rejects. */
  update(change: Partial<CastSettings>, { force = false } = {}): Promise<void> {
    this.#wanted = { ...this.#wanted, ...change };
    this.#queue = this.#queue.then(async () => {
      const wanted = this.#wanted;
      if (!force && isDeepStrictEqual(wanted, this.#applied)) return;
      try {
        await this.#apply(wanted);
        this.#applied = wanted;
      } catch (error) {
        this.#applied = null;
        logger.debug("A view could not be adjusted:", error);
      }
    });
    return this.#queue;
  }

  async #apply({ width, height, pixelRatio, isAwake, isWatched }: CastSettings): Promise<void> {
    const page = this.#page;
    await page.send("Page.stopScreencast");
    if (isAwake !== this.#applied?.isAwake) {
      // In a minimized window a page stops its animations and slows its timers.
      const { windowId } = await page.send("Browser.getWindowForTarget", {});
      const bounds = { windowState: isAwake ? "normal" : "minimized" } as const;
      await page.send("Browser.setWindowBounds", { windowId, bounds });
      await page.send("Emulation.setFocusEmulationEnabled", { enabled: isAwake });
    }
    // The cast ignores the emulated density: for sharp pictures the page is drawn larger.
    await page.send("Emulation.setDeviceMetricsOverride", {
      width,
      height,
      deviceScaleFactor: pixelRatio,
      scale: pixelRatio,
      mobile: false,
      dontSetVisibleSize: true,
    });
    await page.send("Emulation.setVisibleSize", {
      width: Math.round(width * pixelRatio),
      height: Math.round(height * pixelRatio),
    });
    if (isWatched) await page.send("Page.startScreencast", pictureFormat);
  }
}
