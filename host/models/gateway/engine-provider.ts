/*
 * Builds model clients for the gateway in three protocols and adds the gateway's own fields to
 * their requests. A call's entry under `ENGINE_NAME` is split from its provider options and handed
 * to a `fetch` made for that call; the rest goes to the library's client. That `fetch` rewrites
 * the JSON body and the headers just before sending. All routes of one provider share the count of
 * attempts for each request id.
 */
import type { JSONObject, LanguageModelV4, LanguageModelV4CallOptions } from "@ai-sdk/provider";
import type { ResolvedModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";
import { createLogger } from "#host/base/logging.ts";
import { extraProviderOptions } from "../clients/common-options.ts";
import { gatewayReasoningOptions } from "../clients/reasoning.ts";
import {
  ENGINE_NAME,
  type GatewayAccess,
  INTERNAL_REQUEST_ID_HEADER,
  REQUEST_ID_HEADER,
} from "./access.ts";

const logger = createLogger("llm_engine_provider");

/**
 * `selectedModel` only matters without a `modelSelection`, while `selectedChatMode` helps to
 * choose the reasoning fields for OpenAI.
 */
export interface EngineProviderOptions extends GatewayAccess {
  /** The gateway's own features. */
  velkrinStudioOptions: {
    enableLazyEdits?: boolean | undefined;
    enableSmartFilesContext?: boolean | undefined;
    enableWebSearch?: boolean | undefined;
  };
  settings: Pick<UserSettings, "selectedChatMode" | "selectedModel">;
  modelSelection?: ResolvedModelSelection;
}

/** Makes a model of a gateway model id; `providerId` decides which reasoning fields it sends. */
type EngineRoute = (modelId: string, route: { providerId: string }) => LanguageModelV4;

/** The three protocols that the gateway speaks. */
export type EngineProvider = Record<"chatModel" | "responses" | "anthropic", EngineRoute>;

export async function createEngineProvider(
  options: EngineProviderOptions,
): Promise<EngineProvider> {
  // Loaded on first use, and side by side, since none depends on another.
  const [{ createOpenAICompatible }, { createOpenAI }, { createAnthropic }] = await Promise.all([
    import("@ai-sdk/openai-compatible"),
    import("@ai-sdk/openai"),
    import("@ai-sdk/anthropic"),
  ]);
  const { apiKey, baseURL } = options;
  logger.debug("creating velkrin-studio engine with baseURL", baseURL);
  // Made once for all three routes, as it holds the count of attempts. A hook for each call would
  // number every attempt 1.
  const requestHook = createRequestHook(options);

  /** The libraries do not pass unknown options on, so each call gets a client that knows them. */
  const route =
    (create: (fetch: typeof globalThis.fetch, modelId: string) => LanguageModelV4): EngineRoute =>
    (modelId, { providerId }) => {
      const model = (fields: JSONObject = {}) => create(requestHook(providerId, fields), modelId);
      const split = ({ providerOptions, ...call }: LanguageModelV4CallOptions) => {
        // The gateway's fields are taken out here, so the library never sees them; they travel in
        // the closure of `fetch` instead.
        const { [ENGINE_NAME]: fields, ...others } = providerOptions ?? {};
        return { client: model(fields), call: { ...call, providerOptions: others } };
      };
      // This client sends nothing. It only lends its description to the wrapper, while each call
      // below makes a client with its own fields.
      const { specificationVersion, provider, supportedUrls } = model();
      return {
        specificationVersion,
        provider,
        modelId,
        supportedUrls,
        doGenerate(callOptions) {
          const { client, call } = split(callOptions);
          return client.doGenerate(call);
        },
        doStream(callOptions) {
          const { client, call } = split(callOptions);
          return client.doStream(call);
        },
      };
    };

  const common = { name: ENGINE_NAME, baseURL };
  // Anthropic's client takes the key as `authToken`, which it sends as a bearer token and not in
  // its usual `x-api-key` header.
  return {
    chatModel: route((fetch, id) => createOpenAICompatible({ ...common, apiKey, fetch })(id)),
    responses: route((fetch, id) => createOpenAI({ ...common, apiKey, fetch }).responses(id)),
    anthropic: route((fetch, id) => createAnthropic({ ...common, authToken: apiKey, fetch })(id)),
  };
}

/** Returns the `fetch` of one call, which adds what the gateway reads beside the model's request. */
function createRequestHook(options: EngineProviderOptions) {
  const { settings, velkrinStudioOptions: features } = options;
  // Without a resolved selection the effort is medium.
  const selection = options.modelSelection ?? { ...settings.selectedModel, effortLevel: "medium" };
  const send = extraProviderOptions(options.apiKey).fetch;
  const attemptsByRequestId = new Map<string, number>();

  return (providerId: string, fields: JSONObject): typeof fetch =>
    (input, init) => {
      // Only a body of text can be parsed and extended, so others pass through as they are.
      if (typeof init?.body !== "string") return send(input, init);

      const headers = new Headers(init.headers);
      // The id in the call's fields goes before the one in the header. The header is deleted in
      // either case, also when it was not used.
      const requestId = fields.velkrinStudioRequestId ?? headers.get(INTERNAL_REQUEST_ID_HEADER);
      headers.delete(INTERNAL_REQUEST_ID_HEADER);
      if (typeof requestId === "string") {
        // Repeats of a call keep their id and differ in the number: `abc:attempt-1`, then
        // `abc:attempt-2`. Entries stay for as long as the provider does.
        const attempt = (attemptsByRequestId.get(requestId) ?? 0) + 1;
        attemptsByRequestId.set(requestId, attempt);
        headers.set(REQUEST_ID_HEADER, `${requestId}:attempt-${attempt}`);
      }

      const mentionedApps = fields.velkrinStudioMentionedApps;
      // Later entries win, so the gateway's reasoning fields replace those of the same name that
      // the library wrote. `JSON.stringify` leaves out whatever is undefined: switches that are
      // not set, an empty list of mentioned apps, and all of `velkrin_studio_options` when files
      // are disabled.
      const body = JSON.stringify({
        ...JSON.parse(init.body),
        ...gatewayReasoningOptions(providerId, settings, selection),
        velkrin_studio_options: fields.velkrinStudioDisableFiles
          ? undefined
          : {
              files: fields.velkrinStudioFiles,
              versioned_files: fields.velkrinStudioVersionedFiles,
              enable_lazy_edits: features.enableLazyEdits,
              enable_smart_files_context: features.enableSmartFilesContext,
              smart_context_mode: fields.velkrinStudioSmartContextMode,
              enable_web_search: features.enableWebSearch,
              app_id: fields.velkrinStudioAppId,
              mentioned_apps:
                Array.isArray(mentionedApps) && mentionedApps.length > 0
                  ? mentionedApps
                  : undefined,
            },
      });
      // `init` is copied with its other members, so an abort signal still reaches the request.
      return send(input, { ...init, headers, body });
    };
}
