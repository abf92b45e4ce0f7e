import { createTestHost } from "#testing/host.ts";

let started: Promise<ReturnType<typeof createTestHost>> | undefined;

/** The wired host. A process can start only one, so the benchmarks share it. */
export function benchHost() {
  return (started ??= startHost());
}

export async function stopBenchHost(): Promise<void> {
  await (await started)?.stop();
}

async function startHost() {
  const host = createTestHost();
  await host.start();
  return host;
}
