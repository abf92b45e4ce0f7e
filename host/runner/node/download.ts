import { createWriteStream } from "node:fs";
import { copyFile } from "node:fs/promises";
import { pipeline } from "node:stream/promises";

const stallLimitMs = 60_000;

/** Saves what is at an address in a file. `onProgress` receives the share that has arrived. */
export async function download(
  url: string,
  file: string,
  { signal, onProgress }: { signal: AbortSignal; onProgress(share: number): void },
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
    const response = await fetch(url, { signal: AbortSignal.any([signal, stall.signal]) });
    if (!response.ok) throw new Error(`Download returned HTTP ${response.status}`);
    const length = Number(response.headers.get("content-length"));
    async function* receive() {
      let received = 0;
      timer.refresh();
      for await (const chunk of response.body ?? []) {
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
