import type { JSONObject, SharedV4ProviderOptions } from "@ai-sdk/provider";
import type { ResolvedModelSelection } from "#bridge/shared/settings-record.ts";
import { ENGINE_NAME } from "../gateway/access.ts";
import { anthropicThinkingOptions, geminiThinkingOptions } from "./reasoning.ts";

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
  builtinProviderId: string | undefined;
  reasoningEffortProviderId?: string | undefined;
  modelSelection: ResolvedModelSelection;
}

/** Ends a part of the request that the next ones repeat. Other providers find such parts themselves. */
export const CACHE_MARK = { anthropic: { cacheControl: { type: "ephemeral" } } } as const;

/** The `providerOptions` of a model call. Each client reads only the entry under its own key. */
export function buildProviderOptions(input: ProviderOptionsInput): SharedV4ProviderOptions {
  const { builtinProviderId, reasoningEffortProviderId, modelSelection } = input;
  const reasoningEffort = modelSelection.effortLevel;
  const options: SharedV4ProviderOptions = {
    [ENGINE_NAME]: engineFields(input),
    openai: { reasoningSummary: "auto", reasoningEffort },
  };
  if (reasoningEffortProviderId) options[reasoningEffortProviderId] = { reasoningEffort };
  if (builtinProviderId === "google" || builtinProviderId === "vertex") {
    const thinking = geminiThinkingOptions(modelSelection);
    if (thinking) options.google = thinking;
  }
  if (builtinProviderId === "anthropic") {
    options.anthropic = {
      ...anthropicThinkingOptions(modelSelection),
      ...CACHE_MARK.anthropic,
    };
  }
  return options;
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
