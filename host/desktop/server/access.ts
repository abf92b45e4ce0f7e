import { randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";

// A name below "localhost" counts as secure, and keeps the page's storage from run to run, whatever
// port the server gets.
const pageHost = "morvint-studio.localhost";
export const pageOrigin = `http://${pageHost}`;

const cookieName = "morvint-run";
const cookieLifetimeSeconds = 365 * 24 * 60 * 60;

/** Lets only the pages of this run's own browser in. */
export class PageAccess {
  readonly #token = randomBytes(32).toString("hex");

  readonly cookie = {
    name: cookieName,
    value: this.#token,
    url: pageOrigin,
    httpOnly: true,
    sameSite: "Strict",
    // Without a lifetime the browser drops it when its last window closes.
    expires: Date.now() / 1000 + cookieLifetimeSeconds,
  } as const;

  isAllowed({ headers }: IncomingMessage): boolean {
    return headers.host === pageHost && this.#knowsToken(headers.cookie ?? "");
  }

  /** Whether a cookie is sent to our server and is not ours. Enough of them make every request fail. */
  isPlanted({ domain, value }: { domain: string; value: string }): boolean {
    return (domain === pageHost || domain === `.${pageHost}`) && value !== this.#token;
  }

  #knowsToken(cookies: string): boolean {
    const wanted = Buffer.from(`${cookieName}=${this.#token}`);
    return cookies.split("; ").some((cookie) => {
      const given = Buffer.from(cookie);
      return given.length === wanted.length && timingSafeEqual(given, wanted);
    });
  }
}

/**
 * Sends our name to our server only: on any other port it would hand out this run's cookie. No name
 * below ours resolves: a page there could set cookies for us, and would count as our site.
 */
export function hostRules(port: number): string {
  return `MAP ${pageHost}:80 127.0.0.1:${port}, ${closedHostRules}`;
}

/** For a browser whose pages must not reach our origin at all. */
export const closedHostRules = `MAP ${pageHost} ~NOTFOUND, MAP *.${pageHost} ~NOTFOUND`;
