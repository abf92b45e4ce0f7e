/*
 * Asks an update service for a newer release, once at the start and then at each interval, and
 * writes the answer to the log. Failures go to the callback given to start; stopping ends the
 * timer and aborts a request under way through the same controller.
 */
import { z } from "zod";
import { createLogger } from "#host/base/logging.ts";
import type { UpdateClient, UpdateFeedConfig } from "./update-feed.ts";

const logger = createLogger("main");
const intervalsMs: Record<UpdateFeedConfig["updateInterval"], number> = { "60 minutes": 3_600_000 };
const requestTimeLimitMs = 30_000;

const releaseSchema = z.object({ name: z.string() });

/** Only tells the log that there is a newer version: nothing is downloaded or installed. */
export class UpdateCheck implements UpdateClient {
  readonly #version: string;
  #timer: NodeJS.Timeout | undefined;
  #stopped = new AbortController();

  constructor(version: string) {
    this.#version = version;
  }

  start({ updateInterval, updateSource, onError }: Parameters<UpdateClient["start"]>[0]): void {
    if (!updateSource) return;
    const { host, repository } = updateSource;
    const address = `${host}/${repository}/${process.platform}-${process.arch}/${this.#version}`;
    // An aborted controller stays aborted, so a start after a stop needs a new one.
    this.#stopped = new AbortController();
    const { signal } = this.#stopped;
    const check = () =>
      void this.#check(address, signal).catch((error: unknown) => {
        // Stopping makes a running request reject, which is no error to report.
        if (!signal.aborted) onError(error);
      });
    this.#timer = setInterval(check, intervalsMs[updateInterval]).unref();
    check();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#stopped.abort();
  }

  /** The service answers without content when there is nothing newer. */
  async #check(address: string, stopped: AbortSignal): Promise<void> {
    const signal = AbortSignal.any([stopped, AbortSignal.timeout(requestTimeLimitMs)]);
    const response = await fetch(address, { signal });
    if (!response.ok) throw new Error(`The update service answered with status ${response.status}`);
    // 204 also counts as ok, and has no body that could be parsed below.
    if (response.status === 204) {
      logger.info("No update available");
      return;
    }
    const { name } = releaseSchema.parse(await response.json());
    logger.info("Update available:", name);
  }
}
