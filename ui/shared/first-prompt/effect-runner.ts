/*
 * Turns the flow's commands into calls of the ports, and their outcomes into events that go back
 * to the controller. Work that takes time goes through `report`, which sends either the event of
 * its success or a failure event. Timers only get started here and send their event later.
 * Alongside, the runner tracks the id of one open creation: sending the prompt or a failed set-up
 * commits it, and disposal cancels it.
 */
import { errorMessage } from "#bridge/shared/errors.ts";
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { TaskScope } from "#bridge/shared/state/task-scope.ts";
import type {
  ChatOfApp,
  CreatedApp,
  FailureEventType,
  FirstPromptCommand,
  FirstPromptEvent,
  FirstPromptFailure,
  FirstPromptPayload,
} from "./records.ts";

const PROVIDER_CHECK_TIMEOUT_MS = 10_000;

/** What the flow does in the window and the host. */
export interface FirstPromptPorts {
  /**
   * `operationId` comes back in `commitCreation` or `cancelCreation`, so the host must be able to
   * find the creation by it. `mode` is undefined if the user chose none.
   */
  createApp(operationId: string, mode: ChatMode | undefined): Promise<CreatedApp>;
  createChat(appId: number, operationId: string, mode: ChatMode | undefined): Promise<number>;
  /** Keeps what the operation created. */
  commitCreation(operationId: string): void;
  /** Has the host delete what the operation created. */
  cancelCreation(operationId: string): void;
  runNeonTemplateHook(appId: number, appName: string): Promise<void>;
  applyTheme(appId: number): Promise<void>;
  /**
   * Resolves to whether the preview was opened, which becomes `opened` in the PREVIEW_DECISION
   * event.
   */
  openPreviewIfSetupRequired(appId: number): Promise<boolean>;
  submitPrompt(submission: ChatOfApp & { payload: FirstPromptPayload }): void;
  refreshQueries(appId: number): Promise<void>;
  navigateHome(): void;
  showSetupDialog(): void;
  clearEditingBuffer(sent: FirstPromptPayload): void;
  selectChat(appId: number, chatId: number): void;
  showError(message: string, failure: FirstPromptFailure): void;
  /** How long the progress view stays after the prompt was sent. */
  settleDelayMs: number;
}

type Send = (event: FirstPromptEvent) => void;

/**
 * A mode that was merely the default is held back: `chatMode: "build"` with `isChatModeExplicit:
 * false` gives undefined.
 */
export const explicitMode = (payload: FirstPromptPayload) =>
  payload.isChatModeExplicit ? payload.chatMode : undefined;

/** Carries out the flow's commands. A window that closes during them has the new app or chat deleted. */
export class FirstPromptEffectRunner {
  readonly #getPorts: () => FirstPromptPorts;
  readonly #timers = new TaskScope();
  /** The creation that is neither committed nor cancelled. */
  #pendingId: string | undefined;
  #isDisposed = false;

  constructor(getPorts: () => FirstPromptPorts) {
    this.#getPorts = getPorts;
  }

  /**
   * The controller awaits each run before it takes the next command, so a step that never ends
   * holds up all later ones.
   */
  async run(command: FirstPromptCommand, send: Send): Promise<void> {
    const ports = this.#getPorts();
    // Each `work` is an async function, so a port that throws at once also ends up as a failure
    // event.
    const report = async (failure: FailureEventType, work: () => Promise<FirstPromptEvent>) => {
      const event = await work().catch((error: unknown) => ({
        type: failure,
        message: errorMessage(error),
      }));
      // The cancellation at disposal may have reached the host before the creation did.
      if (this.#isDisposed) return this.#cancelPending();
      // The user sees the app by now, and may work in it: it must not go with the window.
      if (event.type === "CREATE_FAILED" || event.type === "POST_CREATE_FAILED")
        this.#commitPending();
      // The controller is still busy with this command, so what the event leads to is queued and
      // runs after it.
      return send(event);
    };

    switch (command.type) {
      case "ScheduleProviderCheckTimeout":
        // Returns as soon as the timer is started; the queue does not wait for it.
        return this.#startTimer("provider-check", PROVIDER_CHECK_TIMEOUT_MS, () =>
          send({ type: "PROVIDER_CHECK_TIMED_OUT" }),
        );
      case "CancelProviderCheckTimeout":
        return this.#timers.remove("provider-check");
      case "ScheduleSettle":
        return this.#startTimer("settle", ports.settleDelayMs, () => send({ type: "SETTLED" }));
      case "CreateApp":
        return report("CREATE_FAILED", async () => {
          // The id is recorded before the port is called, so that a disposal during the call can
          // already cancel the creation.
          const id = this.#beginCreation("first-prompt-create-app");
          return {
            type: "APP_CREATED",
            ...(await ports.createApp(id, explicitMode(command.payload))),
          };
        });
      case "CreateChat":
        return report("CREATE_FAILED", async () => {
          const id = this.#beginCreation("first-prompt-create-chat");
          const chatId = await ports.createChat(command.appId, id, explicitMode(command.payload));
          return { type: "CHAT_CREATED", chatId };
        });
      case "RunNeonTemplateHook":
        return report("POST_CREATE_FAILED", async () => {
          await ports.runNeonTemplateHook(command.appId, command.appName);
          return { type: "NEON_HOOK_DONE" };
        });
      case "ApplyTheme":
        return report("POST_CREATE_FAILED", async () => {
          await ports.applyTheme(command.appId);
          return { type: "POST_CREATE_DONE" };
        });
      case "OpenPreviewIfSetupRequired":
        return report("PREVIEW_DECISION_FAILED", async () => ({
          type: "PREVIEW_DECISION",
          opened: await ports.openPreviewIfSetupRequired(command.appId),
        }));
      case "RefreshQueries":
        return report("REFRESH_FAILED", async () => {
          await ports.refreshQueries(command.appId);
          return { type: "REFRESHED" };
        });
      case "SubmitPrompt":
        // The commit comes second: if sending throws, the creation stays open and a disposal still
        // cancels it. For an app that was committed earlier, after a failed step, there is nothing
        // left to commit.
        ports.submitPrompt(command);
        return this.#commitPending();
      case "NavigateHome":
        return ports.navigateHome();
      case "SelectChat":
        return ports.selectChat(command.appId, command.chatId);
      case "ShowSetupDialog":
        return ports.showSetupDialog();
      case "ClearEditingBuffer":
        return ports.clearEditingBuffer(command.payload);
      // Only ShowError is left here. A new command type without a case of its own would land here,
      // too.
      default:
        return ports.showError(command.message, command.failure);
    }
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    this.#timers.dispose();
    this.#cancelPending();
  }

  #startTimer(name: string, delayMs: number, callback: () => void): void {
    // The clean-up holds its own timer, so replacing the entry of a name cannot clear the wrong
    // one.
    const timer = setTimeout(callback, delayMs);
    this.#timers.replace(name, () => clearTimeout(timer));
  }

  #beginCreation(kind: string): string {
    // There is room for one id only, so an earlier creation that is still open is kept before the
    // new id takes its place.
    this.#commitPending();
    this.#pendingId = defaultIdSource.next(kind);
    return this.#pendingId;
  }

  #commitPending(): void {
    if (this.#pendingId) this.#getPorts().commitCreation(this.#pendingId);
    this.#pendingId = undefined;
  }

  /**
   * Unlike a commit, this keeps the id. A creation that ends after the disposal can then be
   * cancelled a second time, in case the first call came too early for the host.
   */
  #cancelPending(): void {
    if (this.#pendingId) this.#getPorts().cancelCreation(this.#pendingId);
  }
}
