/*
 * Puts a fake `hostBridge` on the global object, so that page code under test talks to this
 * object. Requests of the page go through `invoke`, which records them and hands the input to the
 * answer set for the channel. Events go the other way, from `send` to the listeners that `on` has
 * collected. A second instance takes the place of the first as the bridge.
 */
import type {
  CheckedInput,
  ContractOutput,
  IpcContract,
  IpcEventContract,
} from "#bridge/shared/contract.ts";
import type { EventPayload } from "#bridge/window/clients.ts";
import type { HostBridgeListener } from "#bridge/window/host-bridge.ts";

type Answer = (input: unknown) => unknown;

/** The other end of the bridge for tests of a page. Requests without an answer get none. */
export class TestHost {
  readonly #answers = new Map<string, Answer>();
  readonly #listeners = new Set<{ channel: string; listener: HostBridgeListener }>();
  /** Each as its channel and input, oldest first. */
  readonly requests: [channel: string, input: unknown][] = [];

  constructor() {
    // Records before it answers, so a request is listed even if its answer throws or never
    // settles. Being async, it turns a throw into a rejection, and a channel without an answer
    // resolves to undefined.
    const invoke = async (channel: string, input: unknown) => {
      this.requests.push([channel, input]);
      return this.#answers.get(channel)?.(input);
    };
    globalThis.hostBridge = {
      ipc: {
        invoke,
        send: () => {},
        on: (channel, listener) => {
          // A new object for each call: a function registered twice is held twice, and each
          // returned function removes just its own entry.
          const entry = { channel, listener };
          this.#listeners.add(entry);
          return () => this.#listeners.delete(entry);
        },
        removeListener: () => {},
        removeAllListeners: () => {},
      },
      zoom: { setZoomFactor: () => {}, getZoomFactor: () => 1 },
      filePaths: { getPathForFile: () => "" },
    };
  }

  answer<C extends IpcContract>(
    { channel }: C,
    answer: (input: CheckedInput<C>) => ContractOutput<C> | Promise<ContractOutput<C>>,
  ): void {
    this.#answers.set(channel, answer as Answer);
  }

  send<E extends IpcEventContract>(event: E, payload: EventPayload<E>): void {
    for (const { channel, listener } of this.#listeners)
      if (channel === event.channel) listener(payload);
  }

  /** The inputs that a contract was called with; they count once. */
  take({ channel }: IpcContract): unknown[] {
    const taken = this.requests.filter((request) => request[0] === channel);
    // Works in place, since `requests` is readonly: everything is cut out and the requests of
    // other channels are put back in their order.
    this.requests.splice(0, Infinity, ...this.requests.filter((one) => !taken.includes(one)));
    return taken.map(([, input]) => input);
  }
}
