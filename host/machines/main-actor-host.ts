import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import { defaultClock } from "#bridge/shared/state/clock.ts";
import { createLogger } from "#host/base/logging.ts";
import { ActorHost } from "./actor-host.ts";

// This file knows no machine: their services import it, and the machines import the services.

const log = createLogger("actor_host");

/** Holds all actors of the host process. */
export const mainActorHost = new ActorHost({
  placement: "main",
  clock: defaultClock,
  ids: defaultIdSource,
  reportError: ({ machineId, key, failure }) =>
    log.error(`Actor ${machineId} failed`, { key, failure }),
});
