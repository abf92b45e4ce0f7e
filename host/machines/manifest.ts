import { remoteMachineAddressSchema } from "#bridge/shared/remote-protocol/records.ts";
import type { MachineDefinition } from "./definition.ts";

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
    assertServable(definition);
    if (byId.has(definition.id)) throw new Error(`Duplicate remote machine ID: ${definition.id}`);
    byId.set(definition.id, definition);
  }
  return Object.freeze({
    definitions: Object.freeze([...definitions]),
    get: (machineId: string) => byId.get(machineId),
  });
}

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
    const limit = remote[option] ?? 1;
    if (!Number.isSafeInteger(limit) || limit < 1)
      throw new Error(`Remote machine ${id} has an invalid ${option}`);
  }
}
