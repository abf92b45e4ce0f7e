// Runs in the windows of the tests of machines: it follows counters, and does what the test says.
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import {
  counterWindowMachine,
  type CounterWindowTypes,
  trackedCounterWindowMachine,
} from "#bridge/shared/test-support/counter-machine.ts";
import { SeededRandom } from "#bridge/shared/test-support/seeded-random.ts";
import type { RemoteDispatchReceipt } from "#bridge/shared/remote-protocol/records.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import {
  IpcRemoteMachineConnection,
  type RemoteMachineConnection,
} from "#ui/machines/connection.ts";
import type { RemoteActorLease, RemoteActorStore } from "#ui/machines/remote-actor-store.ts";
import { RemoteMachineClient } from "#ui/machines/remote-client.ts";
import type { RemoteMachineTransportError } from "#ui/machines/transport-error.ts";

const { onDisposed, onSnapshot } = ipcClient.events.distributedMachine;
const { dispatch, subscribe } = ipcClient.distributedMachine;

/** Lets everything else on the page happen; timers of hidden windows would take a second. */
function turn(): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const { port1, port2 } = new MessageChannel();
  port1.addEventListener("message", () => resolve());
  port1.start();
  port2.postMessage(null);
  return promise;
}

/** The window's own connection, whose messages may get lost, come twice or late. */
class BadConnection extends IpcRemoteMachineConnection {
  /** Absent while all is well. */
  trouble: SeededRandom | null = null;

  override readonly onSnapshot: RemoteMachineConnection["onSnapshot"] = (listener) =>
    onSnapshot((snapshot) => {
      for (let copies = this.trouble?.below(3) ?? 1; copies > 0; copies -= 1)
        this.#deliverLate(() => listener(snapshot));
    });

  // Whoever misses a snapshot notices by the next one. After this message there may be none.
  override readonly onDisposed: RemoteMachineConnection["onDisposed"] = (listener) =>
    onDisposed((notice) => this.#deliverLate(() => listener(notice)));

  override readonly subscribe: RemoteMachineConnection["subscribe"] = async (address) => {
    const snapshot = await subscribe(address);
    await this.#delay();
    return snapshot;
  };

  override readonly dispatch: RemoteMachineConnection["dispatch"] = async (envelope) => {
    if (this.trouble?.below(4) === 0) void dispatch(envelope);
    // This answer gets lost, so the window asks again.
    if (this.trouble?.below(4) === 0) await dispatch(envelope);
    await this.#delay();
    return dispatch(envelope);
  };

  #deliverLate(deliver: () => void): void {
    if (this.trouble) void this.#delay().then(deliver);
    else deliver();
  }

  async #delay(): Promise<void> {
    for (let turns = this.trouble?.below(5) ?? 0; turns > 0; turns -= 1) {
      await turn();
    }
  }
}

const connection = new BadConnection();
let disconnect = connection.start();
const client = new RemoteMachineClient(connection);
client.start();

type CounterStore = RemoteActorStore<CounterWindowTypes>;

/** "counter 1" is the first counter by the older rules, "tracked_counter 1" by the newer. */
function counterOf(name: string): CounterStore {
  const [machineId, id] = name.split(" ");
  const machine =
    machineId === counterWindowMachine.id ? counterWindowMachine : trackedCounterWindowMachine;
  return client.actor(machine, { id: Number(id) });
}

const leases = new Map<string, RemoteActorLease>();

const page = {
  /** From now on, messages go astray as the seed decides; without one, all is well again. */
  setTrouble(seed: number | null): void {
    connection.trouble = seed === null ? null : new SeededRandom(seed);
  },

  reconnect(): void {
    disconnect();
    disconnect = connection.start();
  },

  async show(name: string): Promise<void> {
    const known = leases.get(name);
    const lease = known ?? counterOf(name).retain();
    leases.set(name, lease);
    await (known ? lease.refresh() : lease.ready);
  },

  hide(name: string): void {
    leases.get(name)?.release();
    leases.delete(name);
  },

  hideAll(): void {
    for (const name of leases.keys()) page.hide(name);
  },

  /** What the user would see; null where the window knows no state. */
  shown(): Record<string, number | null> {
    const entries = [...leases.keys()].toSorted().map((name) => {
      const { connection: status, snapshot, state } = counterOf(name).getView();
      const isKnown = status === "ready" && snapshot.kind === "available";
      return [name, isKnown ? state.count : null] as const;
    });
    return Object.fromEntries(entries);
  },

  add: (name: string, by = 1): Promise<RemoteDispatchReceipt> =>
    counterOf(name).dispatch({ type: "ADD", by }),

  /** Starts work that adds 1 when the host has done it. */
  work(name: string): Promise<RemoteDispatchReceipt> {
    const counter = counterOf(name);
    const operationId = defaultIdSource.next("work");
    const expected = counter.getObservedRevision() ?? undefined;
    return counter.dispatch({ type: "WORK", operationId }, { expected });
  },

  /**
   * Does as its user pleases. Returns how many intents were applied, and of how many the window
   * never heard.
   */
  async wander(course: { seed: number; steps: number; names: string[]; by: number }) {
    const random = new SeededRandom(course.seed);
    page.setTrouble(course.seed);
    const tally = { applied: 0, unknown: 0 };
    const requests = new Set<Promise<void>>();
    const add = async (name: string): Promise<void> => {
      try {
        const { kind } = await page.add(name, course.by);
        if (kind === "applied") tally.applied += 1;
      } catch (error) {
        // Without a state of the actor, nothing was sent.
        const { code } = error as RemoteMachineTransportError;
        if (code !== "invalid-payload") tally.unknown += 1;
      }
    };
    const choices: ((name: string) => Promise<unknown> | void)[] = [
      page.show,
      page.show,
      page.hide,
      page.work,
      page.work,
      ...Array.from({ length: 5 }, () => add),
    ];
    for (let step = 0; step < course.steps; step += 1) {
      if (random.below(100) === 0) page.reconnect();
      const choice = random.pick(choices);
      const request = Promise.resolve(choice(random.pick(course.names))).then(
        () => {},
        () => {},
      );
      requests.add(request);
      void request.then(() => requests.delete(request));
      await (random.below(4) === 0 ? request : turn());
    }
    await Promise.all(requests);
    page.setTrouble(null);
    return tally;
  },
};

declare global {
  var counters: typeof page;
}
globalThis.counters = page;
