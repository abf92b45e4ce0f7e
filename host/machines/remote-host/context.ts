import type { WindowRegistry } from "#bridge/host/window-registry.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { domainAddress } from "#bridge/shared/remote-protocol/identities.ts";
import type { remoteProtocolLimits } from "#bridge/shared/remote-protocol/limits.ts";
import type { Clock } from "#bridge/shared/state/clock.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import type { ActorHost } from "../actor-host.ts";
import type { MachineDefinition } from "../definition.ts";
import type { RemoteMachineManifest } from "../manifest.ts";

/** What watching actors and driving them have in common. */
export interface RemoteContext {
  readonly host: ActorHost;
  readonly manifest: RemoteMachineManifest;
  readonly windows: Pick<
    WindowRegistry,
    "ensureRegistered" | "sessionForWebContents" | "onUnregister"
  >;
  readonly clock: Pick<Clock, "now">;
  readonly limits: Record<keyof typeof remoteProtocolLimits, number>;
  /** Is notified of failures that no request can answer. */
  reportError(error: unknown): void;
}

export const rateLimited = (message: string) =>
  new VelkrinStudioError(message, ErrorKind.RateLimited);

/** The text that names an actor among all machines. */
export function actorAddress({ id, remote }: MachineDefinition, key: unknown): string {
  return domainAddress(id, remote.keyToString(key));
}

/** Whether the page that asked is still the one behind the endpoint. */
export function isCurrentSender(
  { windows }: RemoteContext,
  endpoint: WindowEndpoint,
  windowSessionId: string,
): boolean {
  return !endpoint.isDestroyed() && windows.sessionForWebContents(endpoint.id) === windowSessionId;
}
