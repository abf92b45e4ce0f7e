/*
 * Defines the states of the first-prompt flow, the events that move it and the commands that come
 * out of it. The controller feeds an event and the current state to the transition, keeps the new
 * state and hands the commands to the runner, whose results return as events. The two functions at
 * the end reduce a state to the few facts that screens need.
 */
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import type { ChatAttachment } from "#ui/base/state/composer.ts";

/** A prompt of the home screen that waits to be sent. */
export interface FirstPromptPayload {
  prompt: string;
  attachments: readonly ChatAttachment[];
  /** With one, only a chat is created. */
  selectedApp?: { id: number; name: string } | undefined;
  chatMode: ChatMode;
  /** The user chose the mode, so no default replaces it. */
  isChatModeExplicit: boolean;
}

interface WithPayload {
  payload: FirstPromptPayload;
}

export interface ChatOfApp {
  appId: number;
  chatId: number;
}

/**
 * The name travels along because the database step needs it for the new project.
 */
export interface CreatedApp extends ChatOfApp {
  appName: string;
}

/** The app exists, and `step` is what is still to be set up in it. */
export interface AppInSetup extends WithPayload, CreatedApp {
  step: "neon" | "theme";
}

/**
 * These states no longer hold the payload, so whether the app existed before is kept as a flag.
 */
interface SubmittedChat extends ChatOfApp {
  isExistingAppSubmission: boolean;
}

export type SetupReason = "manual" | "missing-provider" | "provider-check-timeout";

/**
 * The payload stays in the state until the prompt is sent, and also in both failed states.
 * `toFirstPromptStatus` tells the states apart by that field, so a new state needs either a
 * payload, the flag or a case of its own.
 */
export type FirstPromptState =
  | { type: "idle" }
  | ({ type: "checkingProviders" } & WithPayload)
  | ({ type: "awaitingProviderSetup"; reason: SetupReason } & WithPayload)
  | ({ type: "creating" } & WithPayload)
  | ({ type: "postCreate" } & AppInSetup)
  | ({ type: "dispatching"; settled: boolean; previewDecided: boolean } & SubmittedChat)
  | ({ type: "navigating" } & SubmittedChat)
  | ({ type: "failed"; message: string } & WithPayload)
  | ({ type: "failedPartial"; message: string } & AppInSetup);

/**
 * The runner commits the open creation on the first two. The others leave it alone.
 */
export type FailureEventType =
  | "CREATE_FAILED"
  | "POST_CREATE_FAILED"
  | "PREVIEW_DECISION_FAILED"
  | "REFRESH_FAILED";

/**
 * `defaultChatMode` is undefined as long as the settings are not loaded.
 */
export type FirstPromptEvent =
  | ({ type: "SUBMIT" | "ARM_FOR_SETUP" } & WithPayload)
  | { type: "PROVIDERS_LOADED"; anySetup: boolean }
  | { type: "PROVIDER_CONFIGURED"; defaultChatMode?: ChatMode | undefined }
  | ({ type: "APP_CREATED" } & CreatedApp)
  | { type: "CHAT_CREATED"; chatId: number }
  | { type: "PREVIEW_DECISION"; opened: boolean }
  | { type: FailureEventType; message: string }
  | { type: "PROVIDER_CHECK_TIMED_OUT" | "SETUP_DISMISSED" | "DISARM" | "RETRY" | "RESET" }
  | { type: "NEON_HOOK_DONE" | "POST_CREATE_DONE" | "SETTLED" | "REFRESHED" };

export type FirstPromptFailure = "createApp" | "createChat" | "postCreate";

/**
 * Each command carries all that its step needs, so the runner never reads the state, which may
 * have moved on by the time the command runs.
 */
export type FirstPromptCommand =
  | { type: "ScheduleProviderCheckTimeout" | "CancelProviderCheckTimeout" | "ScheduleSettle" }
  | ({ type: "CreateApp" } & WithPayload)
  | ({ type: "CreateChat"; appId: number } & WithPayload)
  | { type: "RunNeonTemplateHook"; appId: number; appName: string }
  | { type: "ApplyTheme" | "OpenPreviewIfSetupRequired" | "RefreshQueries"; appId: number }
  | ({ type: "SubmitPrompt" } & ChatOfApp & WithPayload)
  | ({ type: "SelectChat" } & ChatOfApp)
  | { type: "NavigateHome" | "ShowSetupDialog" }
  | ({ type: "ClearEditingBuffer" } & WithPayload)
  | { type: "ShowError"; message: string; failure: FirstPromptFailure };

/** What screens read of the flow. */
export interface FirstPromptStatus {
  phase: FirstPromptState["type"];
  /** A prompt waits for a provider. */
  hasArmedPayload: boolean;
  isExistingAppSubmission: boolean;
}

/**
 * Attachments alone are enough. A prompt of blanks without any counts as empty.
 */
export function hasContent({ prompt, attachments }: FirstPromptPayload): boolean {
  return prompt.trim() !== "" || attachments.length > 0;
}

/**
 * While setup is awaited, a prompt of " " gives `hasArmedPayload: false`, and "A shop" gives true.
 * A failed state gives false even with a full payload, since it waits for no provider. Idle has
 * neither payload nor flag and so counts as no existing app.
 */
export function toFirstPromptStatus(state: FirstPromptState): FirstPromptStatus {
  const isWaiting = state.type === "checkingProviders" || state.type === "awaitingProviderSetup";
  return {
    phase: state.type,
    hasArmedPayload: isWaiting && hasContent(state.payload),
    isExistingAppSubmission:
      "payload" in state
        ? state.payload.selectedApp !== undefined
        : state.type !== "idle" && state.isExistingAppSubmission,
  };
}
