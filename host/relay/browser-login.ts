import { randomInt } from "node:crypto";
import { once } from "node:events";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { errorMessage } from "#bridge/shared/errors.ts";
import { escapeXmlText } from "#bridge/shared/escaping.ts";
import { createLogger } from "#host/base/logging.ts";
import { createUserServer } from "#host/base/user-server.ts";

const log = createLogger("morvint-bridge");

const defaultPort = 42_100;

/** What the login page passes on: a user access token, or why there is none. */
interface LoginResult {
  token: string | null;
  error: string | null;
}

/** One login in the user's browser, which returns to a listener on the loopback address. */
export class BrowserLogin {
  /** Proves that a callback or a link belongs to this login. */
  readonly state = `studio_auth_${randomInt(36 ** 8)
    .toString(36)
    .padStart(8, "0")}`;
  readonly #onReturn: (result: LoginResult) => void;
  readonly #server = createUserServer((request, response) => this.#respond(request, response));
  #loginPage = "";
  #isPending = true;

  constructor(onReturn: (result: LoginResult) => void) {
    this.#onReturn = onReturn;
  }

  /**
   * Returns an address of our own, which leads to the login page: a command line passes it to the
   * browser, and who reads the state there can get the device's token from the control plane. The page
   * sends its token to a port that only we hold.
   */
  async start(cloudUrl: string): Promise<string> {
    const listen = (port: number) => once(this.#server.listen(port, "127.0.0.1"), "listening");
    await listen(Number(process.env.MORVINT_LOGIN_PORT ?? defaultPort)).catch((error: unknown) => {
      log.warn("Another program holds the port of the login:", errorMessage(error));
      return listen(0);
    });
    const { port } = this.#server.address() as AddressInfo;
    const own = `http://127.0.0.1:${port}/`;
    const redirectUri = encodeURIComponent(`${own}callback`);
    this.#loginPage = `${cloudUrl}/auth/device-login/?redirect_uri=${redirectUri}&state=${this.state}`;
    return own;
  }

  accepts(state: string | null | undefined): boolean {
    return this.#isPending && state === this.state;
  }

  end(): void {
    this.#isPending = false;
    this.#server.close();
  }

  #respond(request: IncomingMessage, response: ServerResponse): void {
    response.setHeader("Connection", "close");
    const url = URL.parse(request.url ?? "", "http://127.0.0.1");
    if (url?.pathname === "/") {
      response.writeHead(302, { Location: this.#loginPage }).end();
      return;
    }
    if (url?.pathname !== "/callback") {
      response.writeHead(404).end("Not Found");
      return;
    }
    const query = url.searchParams;
    if (!this.accepts(query.get("state"))) {
      response.writeHead(400).end("Bad Request");
      return;
    }

    const token = query.get("token") || query.get("userAccessToken");
    const error = query.get("error") || (token ? null : "The login page returned no token.");
    response.writeHead(200, { "Content-Type": "text/html; charset=utf-8" }).end(resultPage(error));
    this.end();
    this.#onReturn({ token, error });
  }
}

function resultPage(error: string | null): string {
  const success =
    "You are now logged in to Morvint. You can close this window and return to Morvint Studio.";
  return `<!doctype html>
<meta name="color-scheme" content="light dark">
<title>Morvint Studio Authentication</title>
<body style="font-family: system-ui, sans-serif; margin: 20vh auto; max-width: 28rem">
<h1>${error === null ? "Authentication Successful" : "Authentication Error"}</h1>
<p>${escapeXmlText(error ?? success)}</p>`;
}
