import type { ServerResponse } from "node:http";
import { createLogger } from "#host/base/logging.ts";
import { listenOnLoopback } from "./loopback.ts";
import { renderOAuthResultPage } from "./result-page.ts";
import type { SignInTrace } from "./sign-in-trace.ts";

const logger = createLogger("mcp_oauth_flow");

/** `callback` resolves with the parameters of the first request that carries the expected state. */
export async function bindMcpOAuthCallbackListener(
  port: number,
  expectedState: string,
  trace: SignInTrace,
) {
  const { promise: callback, resolve } = Promise.withResolvers<URLSearchParams>();
  let isClaimed = false;
  const close = await listenOnLoopback(port, (request, response) => {
    const url = URL.parse(request.url ?? "", "http://localhost");
    if (url?.pathname !== "/callback") {
      response.writeHead(404).end("Not found");
      return;
    }
    const params = url.searchParams;
    // Any web page can send a request here, and must not be able to end the attempt by it.
    if (isClaimed || params.get("state") !== expectedState) {
      const reason = isClaimed ? "inactive" : "state-mismatch";
      logger.info(`Ignoring ${reason} OAuth callback on port ${port}; keeping active flow alive.`);
      if (!isClaimed) trace.ignore("CALLBACK", reason);
      show(
        response,
        "error",
        "Authorization could not be verified",
        "The browser's response didn't match the request Morvint Studio started. You can close this window.",
      );
      return;
    }
    isClaimed = true;
    trace.step("CALLBACK", params.get("code") ? "exchanging" : "failed");
    // The listener is closed next, so the page has to be sent first.
    response.once("close", () => resolve(params));
    if (params.get("code"))
      show(
        response,
        "success",
        "Authorization successful",
        "You can close this tab and return to Morvint Studio.",
      );
    else show(response, "error", "Authorization failed", callbackError(params));
  });
  return { callback, close };
}

export const callbackError = (params: URLSearchParams) => params.get("error") || "missing code";

function show(response: ServerResponse, ...page: Parameters<typeof renderOAuthResultPage>): void {
  response
    .writeHead(page[0] === "success" ? 200 : 400, { "content-type": "text/html; charset=utf-8" })
    .end(renderOAuthResultPage(...page));
}
