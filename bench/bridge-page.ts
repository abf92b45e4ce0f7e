// Runs in the window that the benchmark of the bridge opens.
import { z } from "zod";
import { createContractClient } from "../bridge/window/clients.ts";

const client = createContractClient({
  echo: { channel: "echo", input: z.string(), output: z.string() },
});

declare const WebSocket: new (address: string) => {
  addEventListener(event: "open" | "message", listener: () => void, options: { once: true }): void;
  send(text: string): void;
};

/** Durations of our calls and of the bare ones, taken in turn so that both see the same machine. */
async function measure(options: { bytes: number; calls: number; port: number }) {
  const text = "x".repeat(options.bytes);
  const socket = new WebSocket(`ws://127.0.0.1:${options.port}`);
  const heard = (event: "open" | "message") =>
    new Promise<void>((resolve) => socket.addEventListener(event, resolve, { once: true }));
  await heard("open");
  const bareEcho = () => {
    socket.send(text);
    return heard("message");
  };
  const ours: number[] = [];
  const bare: number[] = [];
  for (let call = 0; call < options.calls; call++) {
    const started = performance.now();
    await client.echo(text);
    const between = performance.now();
    await bareEcho();
    ours.push(between - started);
    bare.push(performance.now() - between);
  }
  return [ours, bare];
}

Object.assign(globalThis, { measure });
