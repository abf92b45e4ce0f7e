/*
 * Compares the round trip of a text through the typed client with that through a plain WebSocket.
 * The echo server and the handler of the channel run here, while the page takes the times and
 * returns two lists of durations, reduced here to medians.
 */
import { once } from "node:events";
import { join } from "node:path";
import { WebSocketServer } from "ws";
import { pageWithScript } from "../e2e/page-script.ts";
import { TestShell } from "../host/desktop/test-support/test-shell.ts";
import { type Figure, median } from "./measure.ts";

const sizes = [
  { name: "200 bytes", bytes: 200, calls: 2_000 },
  { name: "1 MB", bytes: 1_000_000, calls: 50 },
];

/** A request through the typed client, beside a bare WebSocket that sends the same text back. */
export async function benchmarkBridge(): Promise<Figure[]> {
  const echo = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  // The text arrives as a buffer, and `binary: false` sends it back as text, as it came.
  echo.on("connection", (socket) =>
    socket.on("message", (data) => socket.send(data, { binary: false })),
  );
  // With port 0 the system chooses a free one, which is known only from here on.
  await once(echo, "listening");
  const { port } = echo.address() as { port: number };
  const test = await TestShell.start(
    await pageWithScript(join(import.meta.dirname, "bridge-page.ts")),
  );
  const figures: Figure[] = [];
  try {
    test.shell.ipc.handle("echo", (_event, value) => value);
    await test.openWindow();
    for (const { name, bytes, calls } of sizes) {
      // The script goes to the page as text, so its options are written into it as JSON.
      const [ours, bare] = (await test.inPage(
        `return measure(${JSON.stringify({ bytes, calls, port })})`,
      )) as [number[], number[]];
      figures.push({
        what: `request and answer of ${name} | bare WebSocket`,
        ours: median(ours),
        bare: median(bare),
        unit: "ms",
        aim: 2,
      });
    }
  } finally {
    await test.stop();
    echo.close();
  }
  return figures;
}
