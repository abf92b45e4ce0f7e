/*
 * Tests which definitions the manifest refuses and how the protocol-v1 inventory is held against
 * the machines of the host. The counter machine is the base of the refused cases, with one
 * property changed at a time.
 */
import { expect, test } from "vitest";
import type { MachineDefinition } from "./definition.ts";
import {
  assertLegacyRemoteDefinition,
  assertProtocolV1Inventory,
  createRemoteMachineManifest,
} from "./manifest.ts";
import { createSubsystems } from "#host/main/subsystems.ts";
import { createCounterMachine, createTrackedCounterMachine } from "./test-support/test-machine.ts";

const counter = createCounterMachine();
const inventory = "Remote protocol-v1 compatibility inventory is out of date.";

test.each<[string, Partial<MachineDefinition>, string]>([
  ["no id", { id: "" }, "Invalid remote machine identity for <empty>"],
  ["another placement", { host: "window" }, "Remote machine counter must be main-hosted"],
  [
    "a broken limit",
    { remote: { ...counter.remote, maxSnapshotEnvelopeBytes: 1.5 } },
    "Remote machine counter has an invalid maxSnapshotEnvelopeBytes",
  ],
  ["the id of another", {}, "Duplicate remote machine ID: counter"],
])("a machine with %s can't be served", (_, change, message) => {
  // The changed machine comes first, so its own defect is found before the duplicate ID. The empty
  // change passes as the first entry, and the second one then fails.
  expect(() => createRemoteMachineManifest([{ ...counter, ...change }, counter])).toThrow(message);
});

test("a new machine has an intent contract, and a former one leaves the inventory", () => {
  // The callback fails the test when called, so the list must be available without it.
  const mainHostedMachines = createSubsystems(() => expect.unreachable()).machines;
  const tracked = createTrackedCounterMachine().machine;
  // The tracked machine isn't in the inventory either, but its intent contract exempts it.
  expect(() => assertProtocolV1Inventory([...mainHostedMachines, tracked])).not.toThrow();
  expect(() => assertProtocolV1Inventory([...mainHostedMachines, counter])).toThrow(
    `${inventory} Unlisted: counter`,
  );
  const rest = mainHostedMachines.filter(({ id }) => id !== "plan_handoff");
  expect(() => assertProtocolV1Inventory(rest)).toThrow(`${inventory} Stale: plan_handoff`);
  expect(() => assertLegacyRemoteDefinition(counter)).toThrow("not in the legacy");
});
