// Some servers start again whenever the app saves something. What is sent to one meanwhile arrives once, and in
// its order: with each change, an app may save its whole list.
import type { ClientRequest, IncomingMessage } from "node:http";
import { setTimeout as wait } from "node:timers/promises";
import type { Upstream } from "./upstream.ts";

/** For an app's server, or its API, to start again. */
export const patienceMs = 5_000;
export const pauseMs = 50;

/** Resolves when the last of those that wait has been sent. This process has no other app. */
let line: Promise<void> | undefined;

export const isWaiting = () => line !== undefined;

/** Calls `send` once the server listens and all that came before has been sent. */
export function sendInLine(upstream: Upstream, target: URL, send: () => Promise<void>): void {
  const turn = (line ?? untilListening(upstream, target)).then(send);
  line = turn;
  void turn.then(() => {
    if (line === turn) line = undefined;
  });
}

async function untilListening(upstream: Upstream, target: URL): Promise<void> {
  const end = performance.now() + patienceMs;
  let isListening = false;
  while (!isListening && performance.now() < end) {
    await wait(pauseMs);
    // Nothing is written to it.
    const attempt = upstream.request(target, "GET", {});
    isListening = await connect(attempt);
    attempt.destroy();
  }
}

/** Whether the request reaches a server. */
export function connect(outgoing: ClientRequest): Promise<boolean> {
  return new Promise((resolve) => {
    outgoing.on("error", () => resolve(false));
    outgoing.once("socket", (socket) => {
      if (socket.connecting) socket.once("connect", () => resolve(true));
      else resolve(true);
    });
  });
}

/** Whether a request that has failed may be sent again, so that nothing is done twice. */
export function mayRepeat(
  { code, errno }: NodeJS.ErrnoException,
  { method, url = "", headers }: IncomingMessage,
): boolean {
  if (code === "ECONNREFUSED") return true;
  // What has a body may have been read in part.
  if (code !== "ECONNRESET" || method !== "GET") return false;
  // The system resets a connection from which the program has not read all, and tells so by a number; Windows
  // resets all of a program that ends. Where it has, the server just hangs up, and may have done what it was
  // asked for: a form can put its entries into the address, and scripts call the app's API.
  const isUnread = errno !== undefined && process.platform !== "win32";
  const wanted = String(headers["sec-fetch-dest"]);
  const isPart = /^(?:font|image|script|style)$/.test(wanted);
  const isPlainPage = /^(?:document|frame|iframe)$/.test(wanted) && !url.includes("?");
  return isUnread || isPart || isPlainPage;
}
