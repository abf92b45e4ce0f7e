import { once } from "node:events";
import { createServer } from "node:net";

// Below the ports that the system hands out, so that no server of another test is ever among them.
const firstPort = 11_000;
const blockSize = 151;
const blockCount = 130;

export interface AppPorts {
  /** For the host's environment. */
  env: { MORVINT_APP_PORTS: string };
  release(): void;
}

/**
 * Ports for the apps of one host, which no other host on this machine uses meanwhile: the apps of all
 * test hosts have the same ids.
 */
export async function reserveAppPorts(): Promise<AppPorts> {
  const offset = Math.floor(Math.random() * blockCount);
  for (let tried = 0; tried < blockCount; tried++) {
    const lockPort = firstPort + ((offset + tried) % blockCount) * blockSize;
    // Listening on a block's first port is the lock: it ends with this process, however that ends.
    const lock = createServer().listen(lockPort, "127.0.0.1").unref();
    const isFree = await once(lock, "listening").catch(() => false);
    if (!isFree) continue;
    return {
      env: { MORVINT_APP_PORTS: `${lockPort + 1}-${lockPort + blockSize - 1}` },
      release: () => void lock.close(),
    };
  }
  throw new Error("Every block of ports for apps is taken.");
}

let ofProcess: Promise<AppPorts> | undefined;
let usedPorts = 0;

/** Nobody else takes it meanwhile, as anyone may a port that the system has found free. */
export async function freePort(): Promise<number> {
  const { env } = await (ofProcess ??= reserveAppPorts());
  return Number.parseInt(env.MORVINT_APP_PORTS) + usedPorts++;
}
