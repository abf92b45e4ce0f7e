import { serviceAddress } from "#host/core/service-addresses.ts";
import { patientFetch } from "./patient-fetch.ts";
import { withoutRefusedFields } from "./refused-fields.ts";

/** Shorter keys are placeholders for local servers; replacing them would garble the message. */
const SHORTEST_REAL_KEY = 8;
const keysInUse = new Set<string>();

/** Some servers quote the key when they refuse it, and error texts end up in chats and logs. */
export function redactApiKeys(text: string): string {
  return [...keysInUse].reduce((rest, key) => rest.replaceAll(key, "[redacted]"), text);
}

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
 * Providers refuse a request with half a character, such as the end of a text that was cut within a smiley.
 * JSON has it as an escape, and a text that shows such an escape has two backslashes there.
 */
const withoutHalfCharacters = (json: string) =>
  json.replaceAll(/\\\\|\\ud[89a-f]../g, (found) => (found.length > 2 ? "\ufffd" : found));

/** The options that every provider's client is created with. */
export function extraProviderOptions(apiKey: string | undefined): { fetch: typeof fetch } {
  if (apiKey && apiKey.length >= SHORTEST_REAL_KEY) keysInUse.add(apiKey);
  const send = withoutRefusedFields(patientFetch, apiKey);
  return {
    async fetch(input, init) {
      const body = init?.body;
      const sent = typeof body === "string" ? { ...init, body: withoutHalfCharacters(body) } : init;
      const response = await send(input, sent);
      return response.ok ? response : new Response(redactApiKeys(await response.text()), response);
    },
  };
}
