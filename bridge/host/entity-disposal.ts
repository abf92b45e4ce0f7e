/*
 * Publishes the deletion of an app or chat in two steps: first the host's own disposers run, then
 * the live windows receive a numbered message. Both steps catch their errors, so a failure in one
 * place does not keep the news from the rest.
 */
import { windowInfrastructureEvents } from "#bridge/contracts/window-infrastructure.ts";
import { EntityDisposalRegistry } from "#bridge/shared/entity-disposal.ts";
import type { EntityDisposedMessage, EntityRef } from "#bridge/shared/window-sessions.ts";
import { createLogger } from "#host/base/logging.ts";
import { type WindowRegistry, windowRegistry } from "./window-registry.ts";

const log = createLogger("entity_disposal");

/** After a deletion, drops what the host kept for the app or chat and lets every window do so. */
export class EntityDisposalPublisher {
  readonly #windows: WindowRegistry;
  readonly #disposals: EntityDisposalRegistry;
  /**
   * Counts publications of this instance and starts anew with it; the first message has epoch 1.
   */
  #epoch = 0;

  constructor(windows: WindowRegistry, disposals: EntityDisposalRegistry) {
    this.#windows = windows;
    this.#disposals = disposals;
  }

  /** Call it once the rows are gone. Failures are logged: the deletion stands. */
  publish(entity: EntityRef): EntityDisposedMessage {
    try {
      if (entity.kind === "app") this.#disposals.disposeForApp(entity.id);
      else this.#disposals.disposeForChat(entity.id);
    } catch (error) {
      // Execution continues below on purpose, since windows must hear of the deletion even if a
      // disposer threw.
      log.error("Main entity disposal failed", { entity, error });
    }
    const message: EntityDisposedMessage = { epoch: ++this.#epoch, entity };
    for (const endpoint of this.#windows.liveEndpoints()) {
      // The try sits inside the loop, so that one endpoint that throws does not end it.
      try {
        endpoint.send(windowInfrastructureEvents.entityDisposed.channel, message);
      } catch (error) {
        const webContentsId = endpoint.id;
        log.error("Renderer entity disposal delivery failed", { entity, webContentsId, error });
      }
    }
    return message;
  }
}

/**
 * Host code that keeps data for an app or chat has to register with this instance, since it is the
 * one the shared publisher runs.
 */
export const hostEntityDisposals = new EntityDisposalRegistry();
export const entityDisposalPublisher = new EntityDisposalPublisher(
  windowRegistry,
  hostEntityDisposals,
);
