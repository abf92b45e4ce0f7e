// Some servers start again whenever the app saves something. What is sent to one meanwhile arrives once, and in
// its order: with each change, an app may save its whole list.
import type { ClientRequest, IncomingMessage } from "node:http";
import { setTimeout as wait } from "node:timers/promises";

/** For an app's server, or its API, to start again. */
export const patienceMs = 5_000;
const pauseMs = 50;

/** Resolves to false if the request has not reached the server, and is to be sent again. */
export type Attempt = () => Promise<boolean>;

/** This process has no other app. */
const line: Attempt[] = [];

export const isWaiting = () => line.length > 0;

/** Tries the first of those that wait until it has reached the server or given up, and then the next. */
export async function sendInLine(last: Attempt): Promise<void> {
  if (line.push(last) > 1) return;
  await wait(pauseMs);
  for (let first = line[0]; first; first = line[0]) {
    if (await first()) line.shift();
    else await wait(pauseMs);
  }
}

/** Resolves to what has kept the request from its server, if anything has. */
export function connect(outgoing: ClientRequest): Promise<Error | undefined> {
  return new Promise((resolve) => {
    outgoing.on("error", resolve);
    outgoing.once("socket", (socket) => {
      if (socket.connecting) socket.once("connect", () => resolve(undefined));
      else resolve(undefined);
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
