import { type AppOutputEvent, miscEvents } from "#bridge/contracts/misc.ts";
import { appOutputFanout } from "#bridge/host/payload-fanout.ts";
import type { AppRunInvocationRef, AppRunUrl } from "#bridge/shared/machines/app-run.ts";
import { appendAppLog } from "../servers/app-logs.ts";
import { pagesChangedLine } from "../servers/pages-changed.ts";
import type { AppRunHostEvent } from "./state.ts";

/** The sink adds the app and the invocation, so that no writer can speak for another run. */
export type AppOutput = Omit<AppOutputEvent, "appId" | "invocationRef">;

/** Takes all output of one invocation to the windows and the app's log, and tells the machine of it. */
export class AppRunOutputSink {
  readonly invocationRef: AppRunInvocationRef;
  readonly #sendToMachine: (event: AppRunHostEvent) => void;
  readonly #interest: { kind: "app-output"; appId: number };

  constructor(invocationRef: AppRunInvocationRef, sendToMachine: (event: AppRunHostEvent) => void) {
    this.invocationRef = invocationRef;
    this.#sendToMachine = sendToMachine;
    this.#interest = { kind: "app-output", appId: invocationRef.entityKey };
  }

  /** Delivers at once, ahead of what is queued. Only an exit goes behind that. */
  send(output: AppOutput): void {
    const event = this.#admit(output);
    if (event.type === "app-exit") appOutputFanout.terminalFlush(this.#interest, event);
    else appOutputFanout.sendImmediate(this.#interest, event, miscEvents.appOutput.channel);
  }

  /** Delivers with the next batch. */
  enqueue(output: AppOutput): void {
    appOutputFanout.enqueue(this.#interest, this.#admit(output));
  }

  flush(): void {
    appOutputFanout.flushAll();
  }

  /**
   * The machine gets the address itself, not by reading the line: an app that printed such a line
   * could otherwise make the preview load any address.
   */
  announceProxyStarted(url: AppRunUrl): void {
    this.#sendToMachine({ type: "PROXY_READY", invocationRef: this.invocationRef, url });
    const message = `[velkrin-studio-proxy-server]started=[${url.appUrl}] original=[${url.originalUrl}] mode=[${url.mode}]`;
    this.send({ type: "stdout", message });
  }

  /** Pages that take updates over by themselves stay as they are, if these reach them. */
  announceChangedFiles({ reachPages }: { reachPages: boolean }): void {
    const { invocationRef } = this;
    this.#sendToMachine({ type: "FILES_CHANGED", invocationRef, reachPages });
  }

  #admit(output: AppOutput): AppOutputEvent {
    const { invocationRef } = this;
    const event = machineEventOf(output, invocationRef);
    if (event) this.#sendToMachine(event);
    const appId = invocationRef.entityKey;
    const { type, message, timestamp = Date.now() } = output;
    const level = type === "stderr" ? "error" : "info";
    appendAppLog({ appId, type: "server", level, message, timestamp });
    return { ...output, appId, invocationRef };
  }
}

/**
 * As Vite and Nuxt print it, also when they load the pages anew because their settings have changed, and
 * Eleventy once it has written the pages: one that was loaded a moment before would stay as it was.
 */
const updateLine = /\b(?:hmr update|page reload) |\[vite\] server restarted|\[11ty\] Wrote /;
/** Nitro answers as before until it has built the code of a changed API, and tells no page of it. */
const rebuiltLine = /\[nitro\].* built\b/;

function machineEventOf(
  { type, message, timestamp = Date.now(), ...details }: AppOutput,
  invocationRef: AppRunInvocationRef,
): AppRunHostEvent | null {
  switch (type) {
    case "app-exit":
      return {
        type: "PROCESS_EXITED",
        invocationRef,
        exitCode: details.exitCode ?? null,
        timestamp,
      };
    case "agent-lifecycle-started": {
      const operation = details.lifecycleOperation ?? "restart";
      return { type: "EXTERNAL_RESTART_STARTED", invocationRef, operation, startedAt: timestamp };
    }
    case "agent-lifecycle-succeeded":
      return { type: "PROCESS_SPAWNED", invocationRef };
    case "agent-lifecycle-failed": {
      const runtimeMayBeLive = details.lifecycleRuntimeMayBeLive === true;
      return { type: "PROCESS_FAILED", invocationRef, error: { message }, runtimeMayBeLive };
    }
    default:
      if (rebuiltLine.test(message))
        return { type: "FILES_CHANGED", invocationRef, reachPages: false };
      return updateLine.test(message) || message.includes(pagesChangedLine)
        ? { type: "HMR_DETECTED", invocationRef }
        : null;
  }
}
