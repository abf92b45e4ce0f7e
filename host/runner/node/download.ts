/*
 * Fetches an address into a file, and gives up when nothing arrives for a minute. The caller's
 * signal and the stall timer both abort the same request. A failed download may leave part of the
 * file behind, which is the caller's to remove.
 */
import { createWriteStream } from "node:fs";
import { copyFile } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import type { Session } from "#host/desktop/types.ts";

const stallLimitMs = 60_000;

/** Has the browser's way into the network. */
export type NetworkSession = Pick<Session, "fetch">;

interface DownloadOptions {
  session: NetworkSession;
  signal: AbortSignal;
  onProgress(share: number): void;
}

/** Saves what is at an address in a file. `onProgress` receives the share that has arrived. */
export async function download(
  url: string,
  file: string,
  { session, signal, onProgress }: DownloadOptions,
): Promise<void> {
  if (url.startsWith("file://")) {
    await copyFile(new URL(url), file);
    onProgress(1);
    return;
  }
  const stall = new AbortController();
  const timer = setTimeout(
    () => stall.abort(new Error(`Download stalled for ${stallLimitMs / 1000} seconds.`)),
    stallLimitMs,
  );
  try {
    const response = await session.fetch(url, {
      signal: AbortSignal.any([signal, stall.signal]),
    });
    if (!response.ok) throw new Error(`Download returned HTTP ${response.status}`);
    // Without the header this is 0, and no progress is reported.
    const length = Number(response.headers.get("content-length"));
    async function* receive() {
      let received = 0;
      timer.refresh();
      for await (const chunk of response.body ?? []) {
        // Limits the silence, not the whole: a chunk every 50 seconds may go on for an hour.
        timer.refresh();
        received += chunk.length;
        if (length > 0) onProgress(Math.min(1, received / length));
        yield chunk;
      }
    }
    await pipeline(receive, createWriteStream(file));
  } finally {
    clearTimeout(timer);
  }
}
