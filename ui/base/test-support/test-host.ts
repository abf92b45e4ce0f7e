import { afterEach, expect } from "vitest";
import { windowInfrastructureEvents } from "#bridge/contracts/window-infrastructure.ts";
import type {
  CheckedInput,
  ContractOutput,
  IpcContract,
  IpcEventContract,
} from "#bridge/shared/contract.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";
import type { EventPayload } from "#bridge/window/clients.ts";
import type { HostBridgeListener } from "#bridge/window/host-bridge.ts";

type Handler = (input: unknown) => Promise<unknown>;

export const testWindowSessionId = "00000000-0000-4000-8000-000000000001";

/**
 * The other end of the bridge for tests of a page. Like the real host it checks each input by its
 * contract, publishes what the contract invalidates, and fails a request that it does not know.
 */
export class TestHost {
  readonly #handlers = new Map<string, Handler>();
  #epoch = 0;
  readonly #listeners = new Set<{ channel: string; listener: HostBridgeListener }>();
  /** Each as its channel and input, oldest first. */
  readonly requests: [channel: string, input: unknown][] = [];
  /** How often each request was refused. */
  readonly #refused = new Map<string, number>();

  constructor() {
    // The gallery uses it, too, outside of any test.
    if (import.meta.env.MODE === "test") afterEach(() => this.#expectNoRepetition());
    const invoke = async (channel: string, input: unknown) => {
      this.requests.push([channel, input]);
      const handler = this.#handlers.get(channel);
      if (!handler) throw new Error(`The test host has no answer for "${channel}".`);
      return handler(input);
    };
    globalThis.hostBridge = {
      ipc: {
        invoke,
        send: () => {},
        on: (channel, listener) => {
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

  #expectNoRepetition(): void {
    const repeated = [...this.#refused].filter(([, count]) => count > 10);
    this.#refused.clear();
    expect(repeated, "A page repeats a failed request by itself").toEqual([]);
  }

  answer<C extends IpcContract>(
    contract: C,
    answer: (input: CheckedInput<C>) => ContractOutput<C> | Promise<ContractOutput<C>>,
  ): void {
    this.#handlers.set(contract.channel, async (sent) => {
      const input = contract.input.parse(sent) as CheckedInput<C>;
      const result = await Promise.resolve(answer(input)).catch((error: unknown) => {
        const request = `${contract.channel} ${JSON.stringify(input)}`;
        this.#refused.set(request, (this.#refused.get(request) ?? 0) + 1);
        throw error;
      });
      const scopes = contract.invalidates?.(input, result) ?? [];
      const handled = contract.originHandles?.(input, result) ?? [];
      // The real host publishes after its reply, too.
      if (scopes.length > 0) setTimeout(() => this.invalidate(scopes, handled));
      return result;
    });
  }

  /** Lets requests succeed whose result the page does not read. */
  accept(...contracts: IpcContract[]): void {
    for (const contract of contracts) this.answer(contract, () => undefined);
  }

  /** Tells the page that data has changed, as after a request of its own. */
  invalidate(
    scopes: QueryInvalidationScope[],
    originHandledScopes: QueryInvalidationScope[] = [],
  ): void {
    const batch = {
      epoch: ++this.#epoch,
      scopes,
      originWindowSessionId: testWindowSessionId,
      originHandledScopes,
    };
    this.send(windowInfrastructureEvents.queryInvalidations, {
      invalidations: [batch],
      recoveryScopes: [],
    });
  }

  send<E extends IpcEventContract>(event: E, payload: EventPayload<E>): void {
    for (const { channel, listener } of this.#listeners)
      if (channel === event.channel) listener(payload);
  }

  /** The inputs that a contract was called with; they count once. */
  take({ channel }: IpcContract): unknown[] {
    const taken = this.requests.filter((request) => request[0] === channel);
    this.requests.splice(0, Infinity, ...this.requests.filter((one) => !taken.includes(one)));
    return taken.map(([, input]) => input);
  }
}
