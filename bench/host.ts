let started: ReturnType<typeof startHost> | undefined;

/** The wired host. A process can start only one, so the benchmarks of a group share it. */
export function benchHost() {
  return (started ??= startHost());
}

export async function stopBenchHost(): Promise<void> {
  await (await started)?.stop();
}

async function startHost() {
  // Every group imports this file, and most of them need no host.
  const { createTestHost } = await import("#testing/host.ts");
  const host = createTestHost();
  await host.start();
  return host;
}
