// Runs in the windows that the benchmark of machines opens.
import { z } from "zod";
import { defaultIdSource } from "../bridge/shared/invocation-ref.ts";
import { counterWindowMachine } from "../bridge/shared/test-support/counter-machine.ts";
import { createContractClient } from "../bridge/window/clients.ts";
import { IpcRemoteMachineConnection } from "../ui/machines/connection.ts";
import { createDispatchEnvelope } from "../ui/machines/dispatch-envelope.ts";
import { RemoteMachineClient } from "../ui/machines/remote-client.ts";

const { echo } = createContractClient({
  echo: { channel: "echo", input: z.string(), output: z.string() },
});
const connection = new IpcRemoteMachineConnection();
connection.start();
const client = new RemoteMachineClient(connection);
client.start();

/** A clock that shows the same time in every window. */
const now = () => performance.timeOrigin + performance.now();
const counterOf = (id: number) => client.actor(counterWindowMachine, { id });

const arrivals: number[] = [];
globalThis.hostBridge?.ipc.on("event", () => arrivals.push(now()));

const page = {
  /** Follows these counters too, and notes when each of their next snapshots arrives. */
  async watch({ first, last }: { first: number; last: number }): Promise<void> {
    const ids = Array.from({ length: last - first + 1 }, (_, index) => first + index);
    await Promise.all(ids.map((id) => counterOf(id).retain().ready));
    for (const id of ids) counterOf(id).subscribe(() => arrivals.push(now()));
  },

  /** The next `count` arrivals since the last call, once all have come. */
  async takeArrivals(count: number): Promise<number[]> {
    while (arrivals.length < count) {
      await echo("");
    }
    return arrivals.splice(0, count);
  },

  /** Intents and bare requests of the same size, taken in turn so that both see the same machine. */
  async measureIntents(count: number) {
    const counter = counterOf(1);
    const intent = { type: "ADD", by: 1 } as const;
    const envelope = createDispatchEnvelope(counter, intent, {}, defaultIdSource);
    const text = "x".repeat(JSON.stringify(envelope).length);
    const sent: number[] = [];
    const received: number[] = [];
    const bare: number[] = [];
    for (let call = 0; call < count; call += 1) {
      sent.push(now());
      await counter.dispatch(intent);
      received.push(now());
      await echo(text);
      bare.push(now() - (received.at(-1) ?? 0));
    }
    return { sent, received, bare };
  },
};

declare global {
  var machines: typeof page;
}
globalThis.machines = page;
