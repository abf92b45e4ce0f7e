/*
 * Connects to the help service and returns both the provider object and its model, since the
 * caller also takes the web search tool from the former. It checks the address and the alias
 * before it loads the client library, then picks the fetch function by whether a gateway key
 * exists.
 */
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { HELP_BOT_ALIAS_ID } from "./catalog/aliases.ts";
import { resolveModelAlias } from "./catalog/catalog.ts";
import { extraProviderOptions } from "./clients/common-options.ts";
import { findGatewayKey } from "./gateway/access.ts";

/** The small model of the maker's help service. */
export async function connectHelpService() {
  const baseURL = serviceAddress("helpChat");
  if (!baseURL) {
    throw new VelkrinStudioError("This installation has no help chat.", ErrorKind.Precondition);
  }
  const alias = await resolveModelAlias(HELP_BOT_ALIAS_ID);
  // Also catches an alias that resolves to nothing, which the message reports as provider "none".
  // Below it, alias is known to be defined.
  if (alias?.providerId !== "openai") {
    throw new VelkrinStudioError(
      `Help bot requires an OpenAI model (got provider: ${alias?.providerId ?? "none"}). The '${HELP_BOT_ALIAS_ID}' alias must resolve to an OpenAI model.`,
      ErrorKind.External,
    );
  }
  const { createOpenAI } = await import("@ai-sdk/openai");
  const key = findGatewayKey(readSettings());
  const service = createOpenAI({
    baseURL,
    // Given no key at all, the library would send the user's OPENAI_API_KEY to this service.
    apiKey: key ?? "",
    fetch: key ? extraProviderOptions(key).fetch : fetchWithoutKey,
  });
  return { service, model: service.responses(alias.apiName) };
}

/**
 * Removes the header that the library adds for its key. It works on a copy, so the caller's init
 * stays unchanged.
 */
const fetchWithoutKey: typeof fetch = (input, init) => {
  const headers = new Headers(init?.headers);
  headers.delete("authorization");
  return fetch(input, { ...init, headers });
};
