import http, { type ClientRequest, type IncomingHttpHeaders } from "node:http";
import https from "node:https";
import type { ProxyWorkerData } from "#bridge/shared/preview-proxy.ts";

/** Development servers on this machine sign their certificates themselves. */
const ownMachine = /^(?:(?:.+\.)?localhost|127(?:\.\d+){3}|\[::1\])$/;

/** The one server that the proxy forwards to. */
export class Upstream {
  readonly #base: URL;
  readonly #address: string | undefined;
  readonly #fixedHeaders: IncomingHttpHeaders;

  constructor({
    targetOrigin,
    targetAddress,
    fixedHeaders,
  }: Pick<ProxyWorkerData, "targetOrigin" | "targetAddress" | "fixedHeaders">) {
    const base = URL.parse(targetOrigin);
    if (!base)
      throw new Error(`Invalid target origin "${targetOrigin}". Must be absolute http/https URL.`);
    this.#address = targetAddress;
    this.#base = base;
    this.#fixedHeaders = Object.fromEntries(
      Object.entries(fixedHeaders).map(([name, value]) => [name.toLowerCase(), value]),
    );
  }

  get origin(): string {
    return this.#base.origin;
  }

  /** Only path and query are taken from the request: it cannot name another server. */
  buildTargetURL(requestUrl: string): URL {
    const { pathname, search } = new URL(requestUrl, this.origin);
    const basePath = this.#base.pathname.replace(/\/$/, "");
    const hasBasePath = `${pathname}/`.startsWith(`${basePath}/`);
    const rest = (hasBasePath ? pathname.slice(basePath.length) : pathname) || "/";
    const target = new URL(this.origin);
    target.pathname = rest === "/" ? this.#base.pathname : basePath + rest;
    target.search = search;
    return target;
  }

  /** The page's headers as the server expects them from a page of its own. */
  requestHeaders(headers: IncomingHttpHeaders): IncomingHttpHeaders {
    const forwarded = { ...headers, host: this.#base.host, ...this.#fixedHeaders };
    if (headers.origin === undefined) return forwarded;
    // Any other site must not pass the server's checks as the app itself.
    const isOwnPage = headers.origin === `http://${headers.host}`;
    return { ...forwarded, origin: isOwnPage ? this.origin : "null" };
  }

  /** An app may redirect to its whole address, which would lead the page past the proxy. */
  redirectTarget(location: string, proxyHost: string): string {
    const target = URL.parse(location);
    if (target?.origin !== this.origin) return location;
    return `http://${proxyHost}${target.pathname}${target.search}${target.hash}`;
  }

  request(target: URL, method: string | undefined, headers: IncomingHttpHeaders): ClientRequest {
    const isOwnMachine = ownMachine.test(target.hostname);
    const options = {
      method,
      headers,
      rejectUnauthorized: !isOwnMachine,
      // A server ends connections that are idle for some seconds, also when a request is on its way:
      // the page would lack a module. Here a new one costs next to nothing.
      ...(isOwnMachine && { agent: false }),
      ...(this.#address && { hostname: this.#address }),
    };
    return (target.protocol === "https:" ? https : http).request(target, options);
  }
}
