import { distributedMachineContracts, distributedMachineEvents } from "./distributed-machine.ts";
import {
  windowInfrastructureContracts,
  windowInfrastructureEvents,
} from "./window-infrastructure.ts";

/** Request tables by the namespace under which a window calls them. */
export const requestTables = {
  windowInfrastructure: windowInfrastructureContracts,
  distributedMachine: distributedMachineContracts,
};

/** Event tables by the namespace under which a window listens to them. */
export const eventTables = {
  windowInfrastructure: windowInfrastructureEvents,
  distributedMachine: distributedMachineEvents,
};

/** One-way messages of a window, by namespace. */
export const sendTables = {};

/** Requests that answer by events, by namespace. */
export const streamContracts = {};

/** Tables whose screens build clients of their own; the typed client has no namespace for them. */
export const unkeyedRequestTables = {};
export const unkeyedEventTables = {};
