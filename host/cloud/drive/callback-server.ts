import { once } from "node:events";
import type { ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { errorMessage, externalError } from "#bridge/shared/errors.ts";
import { escapeHtml } from "#host/base/escape-html.ts";
import { createUserServer } from "#host/base/user-server.ts";

const callbackPath = "/oauth2callback";
const timeoutMs = 5 * 60_000;

interface CallbackOptions<T> {
  state: string;
  signal: AbortSignal;
  /** Sends the user to Google, which sends them back to this address. */
  onListening: (redirectUri: string) => void;
  /** Completes the sign-in. Its outcome is what the browser shows. */
  exchange: (code: string, redirectUri: string) => Promise<T>;
}

/** Listens on the loopback address until the browser returns with the code of this sign-in. */
export async function receiveAuthorizationCode<T>({
  state,
  signal,
  onListening,
  exchange,
}: CallbackOptions<T>): Promise<T> {
  const { promise: completed, resolve, reject } = Promise.withResolvers<T>();
  let redirectUri = "";
  // A code works once, and a browser may send it twice.
  let exchanged: Promise<T> | undefined;
  const server = createUserServer((request, response) => {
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
      exchanged ??= exchange(code, redirectUri);
      exchanged.then(
        (result) => {
          showResult(response, "success", "Google Drive is now connected.");
          resolve(result);
        },
        (failure: unknown) => {
          showResult(response, "error", errorMessage(failure));
          reject(failure);
        },
      );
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
    redirectUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}${callbackPath}`;
    onListening(redirectUri);
    return await completed;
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
<title>Google Drive — Morvint Studio</title>
<body style="font-family: system-ui, sans-serif; margin: 20vh auto; max-width: 28rem">
<h1 style="color: ${color}">${heading}</h1>
<p>${escapeHtml(message)}</p>
<p>You can close this tab and return to Morvint Studio.</p>`);
}
