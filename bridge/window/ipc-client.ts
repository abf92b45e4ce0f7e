import {
  eventTables,
  requestTables,
  sendTables,
  streamContracts,
} from "#bridge/contracts/index.ts";
import {
  type ContractClient,
  createContractClient,
  createEventClient,
  createSendClient,
  type EventClient,
  mapTable,
  type SendClient,
} from "./clients.ts";
import { createStreamClient, type StreamClient } from "./stream-client.ts";

type Requests = typeof requestTables;
type Sends = typeof sendTables;
type Streams = typeof streamContracts;
type Events = typeof eventTables;

/** One namespace for each contract table; `events` holds the tables of what the host pushes. */
export type IpcClient = { readonly [N in keyof Requests]: ContractClient<Requests[N]> } & {
  readonly [N in keyof Sends]: SendClient<Sends[N]>;
} & { readonly [N in keyof Streams]: StreamClient<Streams[N]> } & {
  readonly events: { readonly [N in keyof Events]: EventClient<Events[N]> };
};

/** The page's way to the host. Building it sends nothing and subscribes to nothing. */
export const ipcClient = {
  ...mapTable(requestTables, createContractClient),
  ...mapTable(sendTables, createSendClient),
  ...mapTable(streamContracts, createStreamClient),
  events: mapTable(eventTables, createEventClient),
} as IpcClient;
