/*
 * Decides which machine definitions can be reached remotely. The manifest checks each definition
 * and gives a frozen list with a lookup by ID. Separately, two fixed inventories name machines
 * without an intent contract, and the assert functions hold definitions against them. Each check
 * throws, so a wrong definition stops the caller and isn't silently left out.
 */
import { remoteMachineAddressSchema } from "#bridge/shared/remote-protocol/records.ts";
import type { MachineDefinition, MachineTypes } from "./definition.ts";

/** The machines that windows can reach. */
export interface RemoteMachineManifest {
  readonly definitions: readonly MachineDefinition[];
  get(machineId: string): MachineDefinition | undefined;
}

/** Throws on the first definition that can't be served. */
export function createRemoteMachineManifest(
  definitions: readonly MachineDefinition[],
): RemoteMachineManifest {
  const byId = new Map<string, MachineDefinition>();
  for (const definition of definitions) {
    // Comes before the duplicate check, so a definition that is invalid in itself is reported as
    // such, even if its ID is taken.
    assertServable(definition);
    if (byId.has(definition.id)) throw new Error(`Duplicate remote machine ID: ${definition.id}`);
    byId.set(definition.id, definition);
  }
  // The array is copied before it is frozen, so the caller can still change its own without effect
  // on the manifest. The definitions themselves are not frozen.
  return Object.freeze({
    definitions: Object.freeze([...definitions]),
    get: (machineId: string) => byId.get(machineId),
  });
}

/**
 * Picked from the address schema, so an ID is held to the same rule here as in an address.
 */
const identitySchema = remoteMachineAddressSchema.pick({ machineId: true, protocolVersion: true });

function assertServable({ id, host, remote }: MachineDefinition): void {
  const identity = identitySchema.safeParse({
    machineId: id,
    protocolVersion: remote.protocolVersion,
  });
  if (!identity.success)
    throw new Error(
      `Invalid remote machine identity for ${id || "<empty>"}: ${identity.error.message}`,
    );
  if (host !== "main") throw new Error(`Remote machine ${id} must be main-hosted`);
  for (const option of ["maxDispatchEnvelopeBytes", "maxSnapshotEnvelopeBytes"] as const) {
    // The 1 only lets a missing limit pass; the definition isn't changed. Example: 0, 1.5 and NaN
    // are refused, undefined is not.
    const limit = remote[option] ?? 1;
    if (!Number.isSafeInteger(limit) || limit < 1)
      throw new Error(`Remote machine ${id} has an invalid ${option}`);
  }
}

/**
 * The machines without an intent contract (`remoteIntent`). A new machine has one: copy `app_run`,
 * none of these.
 */
const protocolV1Inventory = [
  "chat_stream",
  "github_ops",
  "image_generation",
  "plan_handoff",
  "version_preview",
];

/** The machines among them that are plain records, which `defineFrameworkCoveredMachine` does not check. */
const legacyRemoteDefinitionInventory = new Set(
  protocolV1Inventory.filter((id) => id !== "image_generation"),
);

export function assertLegacyRemoteDefinition<T extends MachineTypes>(
  definition: MachineDefinition<T>,
): MachineDefinition<T> {
  // Refuses image_generation too, although the larger inventory lists it. The definition is
  // returned as it came, so the call can wrap it in place.
  if (!legacyRemoteDefinitionInventory.has(definition.id))
    throw new Error(`Remote machine ${definition.id} is not in the legacy definition inventory`);
  return definition;
}

/** Throws when the inventory and the machines without an intent contract differ. */
export function assertProtocolV1Inventory(definitions: readonly MachineDefinition[]): void {
  const served = definitions.filter(({ remoteIntent }) => !remoteIntent).map(({ id }) => id);
  const unlisted = served.filter((id) => !protocolV1Inventory.includes(id));
  // Compared in both directions. Example: if counter is added and plan_handoff is removed, counter
  // is unlisted, plan_handoff is stale, and one error names both.
  const stale = protocolV1Inventory.filter((id) => !served.includes(id));
  if (unlisted.length + stale.length === 0) return;
  throw new Error(
    [
      "Remote protocol-v1 compatibility inventory is out of date.",
      unlisted.length > 0 && `Unlisted: ${unlisted.join(", ")}`,
      stale.length > 0 && `Stale: ${stale.join(", ")}`,
    ]
      .filter(Boolean)
      .join(" "),
  );
}
