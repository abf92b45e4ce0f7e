import { miscEvents } from "#bridge/contracts/misc.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";

const maxInitiators = 256;

/** Shows a failure in the window that asked for the operation, or else in the most fitting one. */
export class GitHubOpsToastPresenter {
  /** The window session of each operation id, oldest first. */
  readonly #initiators = new Map<string, string>();

  recordInitiator(operationId: string, windowSessionId: string): void {
    this.#initiators.set(operationId, windowSessionId);
    const [oldest] = this.#initiators.keys();
    if (oldest && this.#initiators.size > maxInitiators) this.#initiators.delete(oldest);
  }

  showError(appId: number, operationId: string | undefined, message: string): void {
    const session = windowRegistry.routePresentation({
      effect: "ordinary",
      initiatorWindowSessionId: operationId && this.#initiators.get(operationId),
      entity: { kind: "app", id: appId },
    });
    if (session)
      safeSend(windowRegistry.endpointForSession(session), miscEvents.errorToast.channel, {
        message,
      });
  }
}
