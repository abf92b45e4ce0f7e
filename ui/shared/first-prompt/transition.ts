/*
 * Works out, for a state and an event, the next state and the commands that belong to it, and
 * carries out none of them itself. RESET is looked at first, then the function for the current
 * state, and a null from there becomes an ignored transition with a reason. The usual path runs
 * from idle through checkingProviders, creating, postCreate (skipped for an existing app),
 * dispatching and navigating back to idle, with detours through awaitingProviderSetup and the two
 * failure states. The payload travels in the state until dispatching, whose commands are the last
 * to carry it.
 */
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import {
  appliedTransition,
  ignoredTransition,
  type TransitionResult,
} from "#bridge/shared/state/transition.ts";
import {
  type AppInSetup,
  type ChatOfApp,
  type FirstPromptCommand as Command,
  type FirstPromptEvent as Event,
  type FirstPromptFailure,
  type FirstPromptPayload,
  type FirstPromptState as State,
  hasContent,
  type SetupReason,
} from "./records.ts";

type Step = TransitionResult<State, Command>;
type StateOf<Type> = Extract<State, { type: Type }>;

const go = (state: State, ...commands: Command[]): Step => appliedTransition(state, commands);
const idle: State = { type: "idle" };
const cancelTimeout: Command = { type: "CancelProviderCheckTimeout" };

/** From a prompt on the home screen, through provider setup and a new app, to its open chat. */
export function transitionFirstPrompt(state: State, event: Event): Step {
  // In idle a RESET falls through to stepOf, which has no case for it, so it is ignored. The
  // provider check timeout is pending only in checkingProviders, so only there does a reset cancel
  // it.
  if (event.type === "RESET" && state.type !== "idle") {
    return state.type === "checkingProviders" ? go(idle, cancelTimeout) : go(idle);
  }
  return stepOf(state, event) ?? rejectFirstPromptEvent(state, event);
}

function rejectFirstPromptEvent(state: State, { type }: Event): Step {
  // Idle and both failure states accept SUBMIT, so here it comes from a state that is busy with a
  // prompt or waits for setup.
  if (type === "SUBMIT") return ignoredTransition(state, "submission-in-flight");
  if (type === "PROVIDER_CONFIGURED") return ignoredTransition(state, "not-awaiting-setup");
  return ignoredTransition(state, "invalid-in-current-state");
}

/** This and the functions for single states return null for an event that is not handled. */
function stepOf(state: State, event: Event): Step | null {
  switch (state.type) {
    case "checkingProviders":
      return whileChecking(state.payload, event);
    case "awaitingProviderSetup":
      if (event.type === "PROVIDER_CONFIGURED") return resume(state.payload, event.defaultChatMode);
      return event.type === "SETUP_DISMISSED" || event.type === "DISARM" ? go(idle) : null;
    case "creating":
      return whileCreating(state.payload, event);
    case "postCreate":
      return whileSettingUp(state, event);
    case "dispatching":
      return whileDispatching(state, event);
    case "navigating":
      return whileNavigating(state, event);
    case "failed":
    case "failedPartial":
      return afterFailure(state, event);
    // Idle ends up here. ARM_FOR_SETUP goes straight to the setup dialog without a provider check.
    default:
      if (event.type === "SUBMIT") return checkProviders(event.payload);
      return event.type === "ARM_FOR_SETUP" ? awaitSetup(event.payload, "manual") : null;
  }
}

/**
 * Each way out of this function cancels the timeout or is the timeout itself, so an old one cannot
 * fire into a later check.
 */
function whileChecking(payload: FirstPromptPayload, event: Event): Step | null {
  switch (event.type) {
    case "PROVIDERS_LOADED":
      return event.anySetup
        ? create(payload, cancelTimeout)
        : awaitSetup(payload, "missing-provider", cancelTimeout);
    case "PROVIDER_CHECK_TIMED_OUT":
      return awaitSetup(payload, "provider-check-timeout");
    case "PROVIDER_CONFIGURED":
      return resume(payload, event.defaultChatMode, cancelTimeout);
    default:
      return null;
  }
}

function whileCreating(payload: FirstPromptPayload, event: Event): Step | null {
  const { selectedApp } = payload;
  switch (event.type) {
    case "APP_CREATED":
      return setUp({ ...event, payload, step: "neon" });
    case "CHAT_CREATED":
      // CreateChat is only issued for a selected app, and the event brings no app id of its own.
      // With selected app 7 and chat 12 this dispatches to app 7, chat 12; without a selected app
      // the event is ignored.
      return selectedApp
        ? dispatch(payload, { appId: selectedApp.id, chatId: event.chatId })
        : null;
    case "CREATE_FAILED":
      return go(
        { type: "failed", payload, message: event.message },
        showError(event.message, selectedApp ? "createChat" : "createApp"),
      );
    default:
      return null;
  }
}

function whileSettingUp(state: StateOf<"postCreate">, event: Event): Step | null {
  switch (event.type) {
    case "NEON_HOOK_DONE":
      // A second NEON_HOOK_DONE finds the step at "theme" and is ignored, so the theme is not
      // applied twice because of it.
      return state.step === "neon" ? setUp({ ...state, step: "theme" }) : null;
    case "POST_CREATE_DONE":
      return dispatch(state.payload, state);
    case "POST_CREATE_FAILED":
      // The spread keeps the app, the chat and the step. A failure at "theme" is therefore retried
      // with ApplyTheme alone, and the Neon hook does not run again.
      return go(
        { ...state, type: "failedPartial", message: event.message },
        showError(event.message),
      );
    default:
      return null;
  }
}

/** Waits for the settle timer and for the preview decision, in either order. */
function whileDispatching(state: StateOf<"dispatching">, event: Event): Step | null {
  // Leaves dispatching only when both flags are true. After SETTLED alone they are true and false,
  // and the state stays; a PREVIEW_DECISION then makes both true, the flags are dropped and
  // RefreshQueries is issued.
  const advance = (next: typeof state, ...commands: Command[]) => {
    const { settled, previewDecided, ...chat } = next;
    return settled && previewDecided
      ? go({ ...chat, type: "navigating" }, ...commands, {
          type: "RefreshQueries",
          appId: chat.appId,
        })
      : go(next, ...commands);
  };
  if (event.type === "SETTLED") return state.settled ? null : advance({ ...state, settled: true });
  // The first answer about the preview counts, and later ones are ignored. A failed decision
  // counts as well: it adds an error message, but does not hold up the prompt.
  if (state.previewDecided) return null;
  const decided = { ...state, previewDecided: true };
  if (event.type === "PREVIEW_DECISION") return advance(decided);
  return event.type === "PREVIEW_DECISION_FAILED"
    ? advance(decided, showError(event.message))
    : null;
}

/**
 * The chat exists by now, so it is selected even when the refresh fails.
 */
function whileNavigating({ appId, chatId }: ChatOfApp, event: Event): Step | null {
  const selectChat: Command = { type: "SelectChat", appId, chatId };
  if (event.type === "REFRESHED") return go(idle, selectChat);
  return event.type === "REFRESH_FAILED" ? go(idle, showError(event.message), selectChat) : null;
}

/** An app that exists already is used for the next attempt, so that no second one is created. */
function afterFailure(state: StateOf<"failed" | "failedPartial">, event: Event): Step | null {
  switch (event.type) {
    case "SUBMIT":
      // After "failedPartial", a prompt without a selected app takes over the app left from the
      // failed attempt and goes on at its step, without a new provider check. RETRY does the same
      // with the old payload.
      return state.type === "failed" || event.payload.selectedApp
        ? checkProviders(event.payload)
        : setUp({ ...state, payload: event.payload });
    case "RETRY":
      return state.type === "failed" ? create(state.payload) : setUp(state);
    // The home screen is showing again, and its setup link has to work.
    case "ARM_FOR_SETUP":
      return awaitSetup(event.payload, "manual");
    case "DISARM":
      return go(idle);
    default:
      return null;
  }
}

function checkProviders(payload: FirstPromptPayload): Step {
  return go({ type: "checkingProviders", payload }, { type: "ScheduleProviderCheckTimeout" });
}

function awaitSetup(payload: FirstPromptPayload, reason: SetupReason, ...before: Command[]): Step {
  return go({ type: "awaitingProviderSetup", payload, reason }, ...before, {
    type: "ShowSetupDialog",
  });
}

function resume(
  payload: FirstPromptPayload,
  defaultMode: ChatMode | undefined,
  ...before: Command[]
): Step {
  // Setup can be opened with nothing typed. There is nothing to create then, but the commands in
  // before still go out, so that a pending timeout is cancelled.
  if (!hasContent(payload)) return go(idle, ...before);
  // An explicit mode wins over the default. With payload mode A and default B the result is A if
  // explicit, else B, and A again if there is no default.
  const chatMode = payload.isChatModeExplicit
    ? payload.chatMode
    : (defaultMode ?? payload.chatMode);
  return create({ ...payload, chatMode }, ...before, { type: "NavigateHome" });
}

function create(payload: FirstPromptPayload, ...before: Command[]): Step {
  const command: Command = payload.selectedApp
    ? { type: "CreateChat", appId: payload.selectedApp.id, payload }
    : { type: "CreateApp", payload };
  return go({ type: "creating", payload }, ...before, command);
}

/**
 * Callers pass whole events and states. Naming the fields here keeps their other fields, such as
 * type or message, out of the new state.
 */
function setUp({ payload, appId, appName, chatId, step }: AppInSetup): Step {
  return go(
    { type: "postCreate", payload, appId, appName, chatId, step },
    step === "neon"
      ? { type: "RunNeonTemplateHook", appId, appName }
      : { type: "ApplyTheme", appId },
  );
}

/**
 * Both flags start as false and wait for the settle timer and the preview decision. The payload
 * goes into the commands because the new state keeps no more of it than whether an app was
 * selected.
 */
function dispatch(payload: FirstPromptPayload, { appId, chatId }: ChatOfApp): Step {
  const isExistingAppSubmission = payload.selectedApp !== undefined;
  return go(
    {
      type: "dispatching",
      appId,
      chatId,
      isExistingAppSubmission,
      settled: false,
      previewDecided: false,
    },
    { type: "SubmitPrompt", appId, chatId, payload },
    { type: "ClearEditingBuffer", payload },
    { type: "ScheduleSettle" },
    { type: "OpenPreviewIfSetupRequired", appId },
  );
}

function showError(message: string, failure: FirstPromptFailure = "postCreate"): Command {
  return { type: "ShowError", message, failure };
}
