/*
 * Runs real servers on the loopback address for tests: the reference MCP server as a child
 * process, and an HTTP server that puts OAuth in front of a target URL. The second handles
 * sign-in, token checks and forwarding on one port. Its set of valid tokens links them: the
 * provider fills it, each forwarded request is checked against it, and a test can empty it. A
 * redirect follower plays the browser during sign-in.
 */
import { once } from "node:events";
import {
  createServer,
  type IncomingMessage,
  request as sendRequest,
  type ServerResponse,
} from "node:http";
import type { AddressInfo } from "node:net";
import { fileURLToPath } from "node:url";
import { Provider } from "oidc-provider";
import { killProcessTree, startProcess } from "#host/base/processes.ts";
import { freePort } from "#testing/ports.ts";

export const everythingScript = fileURLToPath(
  import.meta.resolve("@modelcontextprotocol/server-everything/dist/index.js"),
);

/** The protocol's reference server. One of its tools prints the environment, so it gets none. */
export async function startEverythingServer(mode: "sse" | "streamableHttp", port?: number) {
  port ??= await freePort();
  const child = startProcess(process.execPath, [everythingScript, mode], {
    env: { PORT: String(port) },
  });
  // Listened for from the start: a process that ends before stop() has already sent its event, and
  // waiting for it then would hang.
  const closed = once(child, "close");
  // Unread output could fill the pipe, block the child and hold back its close event.
  child.stdout.resume();
  await new Promise<void>((resolve) =>
    child.stderr.on("data", (text) => String(text).includes(`port ${port}`) && resolve()),
  );
  return {
    port,
    url: `http://127.0.0.1:${port}/${mode === "sse" ? "sse" : "mcp"}`,
    async stop() {
      await Promise.all([closed, killProcessTree(child, "SIGKILL")]);
    },
  };
}

/** A real authorization server whose user always agrees, and its bearer check in front of `targetUrl`. */
export async function startProtectedServer(targetUrl: string) {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  // The issuer contains the port that the system chose, so the provider can be made only once the
  // server listens.
  const issuer = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const url = `${issuer}/mcp`;
  const provider = new Provider(issuer, {
    scopes: ["tools"],
    clockTolerance: 0,
    ttl: { Interaction: 600, Grant: 600, Session: 600, AccessToken: 600, RefreshToken: 600 },
    findAccount: (_context, accountId) => ({ accountId, claims: () => ({ sub: accountId }) }),
    cookies: { keys: ["for tests"] },
    issueRefreshToken: () => true,
    features: {
      devInteractions: { enabled: false },
      registration: { enabled: true },
      resourceIndicators: { enabled: true, getResourceServerInfo: () => ({ scope: "tools" }) },
    },
  });
  // Whole header values, such as "Bearer abc", so that a request's header is looked up as it
  // stands.
  const validTokens = new Set<string>();
  const grants: string[] = [];
  provider.on("access_token.saved", ({ jti }) => validTokens.add(`Bearer ${jti}`));
  provider.on("grant.success", ({ oidc }) => grants.push(String(oidc.params?.grant_type)));

  async function agree(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { params } = await provider.interactionDetails(request, response);
    const grant = new provider.Grant({ accountId: "ada", clientId: String(params.client_id) });
    grant.addOIDCScope("tools");
    grant.addResourceScope(url, "tools");
    // Login and consent are answered together, with a saved grant that covers both scopes, so the
    // provider has no second question.
    const result = { login: { accountId: "ada" }, consent: { grantId: await grant.save() } };
    await provider.interactionFinished(request, response, result);
  }

  function forward(request: IncomingMessage, response: ServerResponse): void {
    const { method, headers } = request;
    if (!validTokens.has(headers.authorization ?? "")) {
      response.writeHead(401).end();
      return;
    }
    // Both bodies are piped, not collected, so an event stream gets through while it is still
    // open.
    const forwarded = sendRequest(targetUrl, { method, headers }, (answer) =>
      answer.pipe(response.writeHead(answer.statusCode ?? 502, answer.headers)),
    );
    request.pipe(forwarded.on("error", () => response.destroy()));
  }

  const authorize = provider.callback();
  server.on("request", (request, response) => {
    const path = request.url ?? "";
    if (path === "/mcp") forward(request, response);
    else if (path.startsWith("/interaction/")) void agree(request, response);
    else if (path.startsWith("/.well-known/oauth-protected-resource"))
      response.end(
        JSON.stringify({
          resource: url,
          authorization_servers: [issuer],
          scopes_supported: ["tools"],
        }),
      );
    else void authorize(request, response);
  });
  return {
    url,
    /** The types of the token requests that were granted. */
    grants,
    // The provider keeps its own records, so a client whose token is refused here can still get a
    // new one with its refresh token.
    expireTokens: () => validTokens.clear(),
    stop: async () => server.close().closeAllConnections(),
  };
}

/** Follows the redirects with cookies, as the user's browser does. */
export async function visit(url: string, cookies = new Map<string, string>()): Promise<Response> {
  const cookie = [...cookies.values()].join("; ");
  const response = await fetch(url, { redirect: "manual", headers: { cookie } });
  // From "a=1; Path=/" it keeps "a=1" under the key a, so a later cookie of that name replaces the
  // earlier one.
  for (const [pair = ""] of response.headers.getSetCookie().map((line) => line.split(";")))
    cookies.set(pair.slice(0, pair.indexOf("=")), pair);
  const location = response.headers.get("location");
  return location ? visit(new URL(location, url).href, cookies) : response;
}
