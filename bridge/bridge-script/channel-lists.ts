import type { EventTable, IpcStreamContract, RequestTable, SendTable } from "../shared/contract.ts";

/** The channels that a page may use, by what it does with them. */
export interface ChannelLists {
  invokeChannels: string[];
  sendChannels: string[];
  receiveChannels: string[];
}

// Channels whose handlers exist in test builds only; elsewhere the request fails in the host.
const testOnlyChannels = [
  "test:set-node-mock",
  "test:set-needs-app-blueprint",
  "test:set-neon-auth-fixture",
];

/** Derives the lists from the contract tables; every record's channel is on one of them. */
export function channelLists(tables: {
  requestTables: Record<string, RequestTable>;
  eventTables: Record<string, EventTable>;
  sendTables: Record<string, SendTable>;
  streamContracts: Record<string, IpcStreamContract>;
}): ChannelLists {
  const streams = Object.values(tables.streamContracts);
  return {
    invokeChannels: [
      ...tableChannels(tables.requestTables),
      ...streams.map(({ channel }) => channel),
      ...testOnlyChannels,
    ],
    sendChannels: tableChannels(tables.sendTables),
    receiveChannels: [
      ...streams.flatMap(({ events: { chunk, end, error } }) =>
        [chunk, end, error].map(({ channel }) => channel),
      ),
      ...tableChannels(tables.eventTables),
    ],
  };
}

function tableChannels(tables: Record<string, RequestTable | EventTable | SendTable>): string[] {
  return Object.values(tables).flatMap((table) =>
    Object.values(table).map(({ channel }) => channel),
  );
}
