import { z } from "zod";
import type {
  ContractInput,
  ContractOutput,
  EventTable,
  IpcEventContract,
  RequestTable,
  SendTable,
} from "#bridge/shared/contract.ts";
import { isIpcEnvelope, unwrapIpcEnvelope } from "#bridge/shared/envelope.ts";
import "./host-bridge.ts";

/** One method for each contract; a failure rejects with the host's error. */
export type ContractClient<T extends RequestTable> = {
  readonly [K in keyof T]: (...input: Argument<T[K]>) => Promise<ContractOutput<T[K]>>;
};

export type SendClient<T extends SendTable> = {
  readonly [K in keyof T]: (...input: Argument<T[K]>) => void;
};

/** `onName` for each event `name`; the returned function ends the subscription. */
export type EventClient<T extends EventTable> = {
  readonly [K in keyof T & string as `on${Capitalize<K>}`]: (
    listener: (payload: EventPayload<T[K]>) => void,
  ) => () => void;
};

export type EventPayload<E extends IpcEventContract> = z.output<E["payload"]>;

/** A contract without input takes no argument. */
type Argument<C extends { input: z.ZodType }> =
  undefined extends ContractInput<C> ? [input?: ContractInput<C>] : [input: ContractInput<C>];

const noBridge = (channel: string) =>
  `[${channel}] IPC renderer not available. Make sure this is called from the renderer process.`;
const noSend = (channel: string) =>
  `[${channel}] IPC renderer send not available. Make sure this is called from the renderer process.`;

// The bridge is looked up at every call, so clients may be built before it exists.

export function createContractClient<T extends RequestTable>(table: T): ContractClient<T> {
  return mapTable(table, ({ channel }) => async (input: unknown) => {
    const ipc = globalThis.hostBridge?.ipc;
    if (!ipc) throw new Error(noBridge(channel));
    const reply = await (ipc.invokeEnvelope
      ? ipc.invokeEnvelope(channel, input)
      : ipc.invoke(channel, input));
    return isIpcEnvelope(reply) ? unwrapIpcEnvelope(reply) : reply;
  }) as ContractClient<T>;
}

export function createSendClient<T extends SendTable>(table: T): SendClient<T> {
  return mapTable(table, ({ channel }) => (input: unknown) => {
    const ipc = globalThis.hostBridge?.ipc;
    if (!ipc?.send) throw new Error(noSend(channel));
    ipc.send(channel, input);
  }) as SendClient<T>;
}

export function createEventClient<T extends EventTable>(table: T): EventClient<T> {
  const methodName = (key: string) => `on${key.charAt(0).toUpperCase()}${key.slice(1)}`;
  return mapTable(table, subscriber, methodName) as EventClient<T>;
}

function subscriber({ channel, payload: schema }: IpcEventContract) {
  return (listener: (payload: unknown) => void): (() => void) => {
    const ipc = globalThis.hostBridge?.ipc;
    if (!ipc) {
      console.error(noBridge(channel));
      return () => {};
    }
    return ipc.on(channel, (payload) => {
      const checked = schema.safeParse(payload);
      if (checked.success) listener(checked.data);
      else console.error(`[${channel}] Invalid payload:`, z.prettifyError(checked.error));
    });
  };
}

/** A table with the same keys, renamed if need be, and what `valueFor` makes of each value. */
export function mapTable<V, R>(
  table: Readonly<Record<string, V>>,
  valueFor: (value: V) => R,
  nameFor = (key: string) => key,
): Record<string, R> {
  return Object.fromEntries(
    Object.entries(table).map(([key, value]) => [nameFor(key), valueFor(value)]),
  );
}
