import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { externalError } from "#bridge/shared/errors.ts";
import { escapeHtml } from "#host/base/escape-html.ts";

const callbackPath = "/oauth2callback";
const timeoutMs = 5 * 60_000;

interface CallbackOptions {
  state: string;
  signal: AbortSignal;
  /** Sends the user to Google, which sends them back to this address. */
  onListening: (redirectUri: string) => void;
}

/** Listens on the loopback address until the browser returns with the code of this sign-in. */
export async function receiveAuthorizationCode({
  state,
  signal,
  onListening,
}: CallbackOptions): Promise<{ code: string; redirectUri: string }> {
  const { promise: received, resolve, reject } = Promise.withResolvers<string>();
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? "", "http://127.0.0.1");
    const code = url?.searchParams.get("code");
    const error = url?.searchParams.get("error");
    if (url?.pathname !== callbackPath) {
      response.writeHead(404).end();
    } else if (url.searchParams.get("state") !== state) {
      // Any page can send a request here, and must not be able to end the sign-in by it.
      showResult(response, "error", "Mismatched request. Please try again.");
    } else if (error || !code) {
      showResult(response, "error", error || "No authorization code returned.");
      reject(externalError(`Google sign-in failed: ${error || "no code returned"}`));
    } else {
      showResult(response, "success", "Google Drive is now connected.");
      resolve(code);
    }
  });

  await once(server.listen(0, "127.0.0.1"), "listening");
  const timer = setTimeout(
    reject,
    timeoutMs,
    externalError("Timed out waiting for Google sign-in."),
  );
  signal.addEventListener("abort", () => reject(signal.reason));
  try {
    const redirectUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}${callbackPath}`;
    onListening(redirectUri);
    return { code: await received, redirectUri };
  } finally {
    clearTimeout(timer);
    server.close();
  }
}

const results = {
  success: { status: 200, heading: "Connected", color: "green" },
  error: { status: 400, heading: "Connection failed", color: "firebrick" },
};

function showResult(response: ServerResponse, kind: keyof typeof results, message: string): void {
  const { status, heading, color } = results[kind];
  response.writeHead(status, { "Content-Type": "text/html; charset=utf-8", Connection: "close" });
  response.end(`<!doctype html>
<title>Google Drive — VelkrinStudio</title>
<body style="font-family: system-ui, sans-serif; margin: 20vh auto; max-width: 28rem">
<h1 style="color: ${color}">${heading}</h1>
<p>${escapeHtml(message)}</p>
<p>You can close this tab and return to VelkrinStudio.</p>`);
}
