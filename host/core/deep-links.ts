import { isUtf8 } from "node:buffer";
import { z } from "zod";
import { mcpServerOfferSchema } from "#bridge/contracts/mcp.ts";
import { type DeepLinkReceivedMessage, miscEvents } from "#bridge/contracts/misc.ts";
import { promptOfferSchema } from "#bridge/contracts/prompt.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { Dialogs, ShellWindow } from "#host/desktop/types.ts";
import { createLogger } from "#host/base/logging.ts";
import { readSettings, writeSettings } from "./settings/index.ts";
import { deepLinkPrefixes } from "./shutdown.ts";
import { revealWindow } from "./windows/product-windows.ts";

const log = createLogger("deep_links");

/** What a provider's sign-in page hands back; the time is in seconds. */
export interface OAuthReturn {
  token: string;
  refreshToken: string;
  expiresIn: number;
}

/** What the device login page hands back. */
export interface DeepLinkLogin {
  token: string;
  deviceId: string;
  deviceName?: string;
  email?: string;
  /** Proves that this computer asked for the login. */
  state?: string;
}

export interface DeepLinkServices extends AccountLinks {
  mainWindow(): ShellWindow | null;
  showErrorBox(title: string, text: string): void;
  showQuestion: Dialogs["message"];
}

/** What the links of a sign-in need of the subsystems that own the accounts. */
export interface AccountLinks {
  /** Whether a sign-in waits for this return; a relay may give its state back. */
  isReturnExpected(provider: "neon" | "supabase", state: string | null): boolean;
  /** Saves the tokens for the sign-in that waits for them, if one does. */
  finishConnectionFlowReturn(
    provider: "neon" | "supabase",
    saveTokens: () => Promise<void>,
  ): Promise<{ ok: true; claimed: boolean } | { ok: false; claimed: boolean; error: unknown }>;
  saveNeonTokens(tokens: OAuthReturn): Promise<void> | void;
  listSupabaseOrganizationsForToken: ListSupabaseOrganizations;
  /** Accepts only a login that the user began on this computer. */
  completeDeepLinkLogin(login: DeepLinkLogin): Promise<void>;
}

type ListSupabaseOrganizations = (accessToken: string) => Promise<{ slug: string }[]>;

const schemes: ReadonlySet<string> = new Set(
  deepLinkPrefixes.map((prefix) => prefix.slice(0, -"//".length).toLowerCase()),
);

/** Makes the handler of the links by which browsers and other programs reach the application. */
export function createDeepLinkHandler(services: DeepLinkServices): (text: string) => Promise<void> {
  const { mainWindow, showErrorBox } = services;

  const tellWindow = (message: DeepLinkReceivedMessage) =>
    safeSend(mainWindow()?.page, miscEvents.deepLinkReceived.channel, message);
  const showWindow = () => {
    const window = mainWindow();
    if (window) revealWindow(window);
  };

  async function connect(
    provider: "neon" | "supabase",
    query: URLSearchParams,
    save: (tokens: OAuthReturn) => Promise<void> | void,
  ): Promise<void> {
    const token = query.get("token");
    const refreshToken = query.get("refreshToken");
    const expiresIn = Number(query.get("expiresIn"));
    if (!token || !refreshToken || !expiresIn) {
      showErrorBox("Invalid URL", "Expected token, refreshToken, and expiresIn");
      return;
    }
    const name = provider === "neon" ? "Neon" : "Supabase";
    const isExpected = services.isReturnExpected(provider, query.get("state"));
    if (!isExpected && !(await confirmSignIn(name))) return;
    const result = await services.finishConnectionFlowReturn(provider, async () =>
      save({ token, refreshToken, expiresIn }),
    );
    // A sign-in that waits for the tokens shows its failure itself.
    if (!result.ok && !result.claimed)
      showSettingsSaveError(`save ${name} credentials`, result.error);
  }

  /** Any web page can send such a link, with the tokens of somebody else's account. */
  async function confirmSignIn(name: string): Promise<boolean> {
    const choice = await services.showQuestion(mainWindow(), {
      title: `Connect ${name}`,
      message: `Connect this ${name} account?`,
      detail: `A link asks to connect a ${name} account, but Morvint Studio waits for no sign-in. Connect only if you have just signed in to ${name} yourself.`,
      buttons: ["Connect", "Cancel"],
      defaultId: 1,
    });
    return choice === 0;
  }

  function showSettingsSaveError(what: string, error: unknown): void {
    log.error(`Failed to ${what}:`, error);
    showErrorBox("Unable to Save Settings", `Failed to ${what}: ${errorMessage(error)}`);
  }

  function logIn(query: URLSearchParams): void {
    const token = query.get("token") || query.get("deviceAccessToken");
    const deviceId = query.get("deviceId");
    const optional = (name: string) => query.get(name) || undefined;
    if (token && deviceId)
      services
        .completeDeepLinkLogin({
          token,
          deviceId,
          deviceName: optional("deviceName"),
          email: optional("email"),
          state: optional("state"),
        })
        .catch((error: unknown) => log.error("Device login failed:", error));
    showWindow();
    tellWindow({ type: "morvint-auth-return" });
  }

  /** The window shows what is offered, and the user decides there. */
  function offer(
    type: "add-mcp-server" | "add-prompt",
    payload: () => unknown,
    failure: { title: string; text: string },
  ): void {
    try {
      tellWindow({ type, payload: payload() });
    } catch (error) {
      log.error(`Failed to parse ${type} deep link:`, error);
      showErrorBox(failure.title, failure.text);
    }
  }

  function offerMcpServer(query: URLSearchParams): void {
    const [name, config] = [query.get("name"), query.get("config")];
    if (name && config)
      offer(
        "add-mcp-server",
        () => ({ name, config: decodeRecord(config, mcpServerOfferSchema.shape.config) }),
        {
          title: "Invalid MCP Server Configuration",
          text: "The deep link contains malformed configuration data. Please check the URL and try again.",
        },
      );
    else showErrorBox("Invalid URL", "Expected name and config");
  }

  function offerPrompt(query: URLSearchParams): void {
    const data = query.get("data");
    if (data)
      offer("add-prompt", () => decodeRecord(data, promptOfferSchema), {
        title: "Invalid Prompt Data",
        text: "The deep link contains malformed data. Please check the URL and try again.",
      });
    else showErrorBox("Invalid URL", "Expected data parameter");
  }

  const handlers = new Map<string, (query: URLSearchParams) => Promise<void> | void>([
    ["neon-oauth-return", (query) => connect("neon", query, services.saveNeonTokens)],
    [
      "supabase-oauth-return",
      (query) =>
        connect("supabase", query, (tokens) =>
          saveSupabaseOAuthTokens(tokens, services.listSupabaseOrganizationsForToken),
        ),
    ],
    // The exchange itself goes through a local callback address.
    ["mcp-oauth-return", showWindow],
    ["morvint-auth-return", logIn],
    ["morvint-login", logIn],
    ["add-mcp-server", offerMcpServer],
    ["add-prompt", offerPrompt],
  ]);

  return async (text) => {
    const url = URL.parse(text);
    if (!url) {
      // What follows may be a token.
      log.error("Invalid deep link URL", text.split("?", 1)[0]);
      return;
    }
    log.info("Handling deep link: protocol", url.protocol, "hostname", url.hostname);
    const handler = handlers.get(url.hostname);
    if (!schemes.has(url.protocol))
      showErrorBox(
        "Invalid Protocol",
        `Expected morvintStudio:// or morvint:// protocol, got ${url.protocol}. Full URL: ${text}`,
      );
    else if (handler) await handler(url.searchParams);
    else showErrorBox("Invalid deep link URL", text);
  };
}

/**
 * Reads a record that a link carries as base64 of its JSON text. Some pages write one byte for each
 * character, and others, which know more characters, UTF-8.
 */
function decodeRecord<S extends z.ZodType>(base64: string, schema: S): z.output<S> {
  // A "+" that the page has not encoded arrives as a blank.
  const bytes = Buffer.from(atob(base64.replaceAll(" ", "+")), "latin1");
  return schema.parse(JSON.parse(bytes.toString(isUtf8(bytes) ? "utf8" : "latin1")));
}

/** Keeps the tokens under the organization that they belong to. */
async function saveSupabaseOAuthTokens(
  { token, refreshToken, expiresIn }: OAuthReturn,
  listOrganizations: ListSupabaseOrganizations,
): Promise<void> {
  const organizations = await listOrganizations(token).catch((error: unknown) => {
    log.error("Error listing Supabase organizations:", error);
    return [];
  });
  if (organizations.length > 1)
    log.warn("Multiple Supabase organizations found unexpectedly, using the first one");
  const tokens = {
    accessToken: { value: token },
    refreshToken: { value: refreshToken },
    expiresIn,
    tokenTimestamp: Math.floor(Date.now() / 1000),
  };
  const [organization] = organizations;
  const { supabase } = readSettings();
  writeSettings({
    supabase: organization
      ? {
          ...supabase,
          organizations: { ...supabase?.organizations, [organization.slug]: tokens },
        }
      : { ...supabase, ...tokens },
  });
}
