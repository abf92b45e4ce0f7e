import type { JSONObject, SharedV4ProviderOptions } from "@ai-sdk/provider";
import { ENGINE_NAME } from "../gateway/access.ts";

export interface ProviderOptionsInput {
  /** 0 when the call belongs to no app. */
  velkrinStudioAppId: number;
  velkrinStudioRequestId?: string | undefined;
  /** Sends the gateway no options at all. */
  velkrinStudioDisableFiles?: boolean | undefined;
  smartContextMode?: "deep" | "balanced" | undefined;
  /** The codebase, for the gateway's own context features. */
  files?: readonly object[] | undefined;
  /** Sent in place of `files`. */
  versionedFiles?: object | undefined;
  mentionedAppsCodebases?: readonly { appName: string; files: readonly object[] }[] | undefined;
}

/** Ends a part of the request that the next ones repeat. Other providers find such parts themselves. */
export const CACHE_MARK = { anthropic: { cacheControl: { type: "ephemeral" } } } as const;

/** The `providerOptions` of a model call. Each client reads only the entry under its own key. */
export function buildProviderOptions(input: ProviderOptionsInput): SharedV4ProviderOptions {
  return {
    [ENGINE_NAME]: engineFields(input),
    // Organisations that store nothing could not refer to the reasoning of the step before.
    openai: { reasoningSummary: "auto", store: false },
    anthropic: CACHE_MARK.anthropic,
  };
}

function engineFields(input: ProviderOptionsInput): JSONObject {
  const fields: Record<string, unknown> = {
    velkrinStudioAppId: input.velkrinStudioAppId,
    velkrinStudioRequestId: input.velkrinStudioRequestId,
    velkrinStudioDisableFiles: input.velkrinStudioDisableFiles,
    velkrinStudioSmartContextMode: input.smartContextMode,
    velkrinStudioFiles: input.versionedFiles ? undefined : input.files,
    velkrinStudioVersionedFiles: input.versionedFiles,
    velkrinStudioMentionedApps: input.mentionedAppsCodebases?.map(({ appName, files }) => ({
      appName,
      files,
    })),
  };
  // The files are plain records of a higher layer, which knows their shape.
  return fields as JSONObject;
}
