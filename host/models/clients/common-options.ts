import { serviceAddress } from "#host/core/service-addresses.ts";

/** Shorter keys are placeholders for local servers; replacing them would garble the message. */
const SHORTEST_REAL_KEY = 8;

/** Sent with every request to OpenRouter, which attributes usage by them. */
export function openRouterHeaders(): Record<string, string> {
  const website = serviceAddress("website");
  return {
    ...(website && { "HTTP-Referer": website }),
    "X-OpenRouter-Title": "Morvint Studio",
    "X-OpenRouter-Categories": "native-app-builder,programming-app",
  };
}

/**
 * The options that every provider's client is created with. Some servers quote the key when they
 * refuse it, and error texts end up in chats, logs and problem reports: it is taken out here.
 */
export function extraProviderOptions(apiKey: string | undefined): { fetch: typeof fetch } {
  return {
    async fetch(input, init) {
      const response = await fetch(input, init);
      if (response.ok || !apiKey || apiKey.length < SHORTEST_REAL_KEY) return response;
      return new Response((await response.text()).replaceAll(apiKey, "[redacted]"), response);
    },
  };
}
