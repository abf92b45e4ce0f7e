/*
 * Checks that one instance at a time holds the lock of a user data folder and that later starts
 * pass their arguments to it. Each test gets a fresh temporary folder, and `lock` remembers what
 * it acquired so that the cleanup can release it. Most contenders live in this process; a real
 * child process is used where the holder must die without any cleanup.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type InstanceLock, lockInstance, tellRunningInstance } from "./instance-lock.ts";

let userData: string;
const locks: InstanceLock[] = [];
let other: ChildProcess | null = null;

beforeEach(() => (userData = mkdtempSync(join(tmpdir(), "lock-"))));
afterEach(() => {
  for (const held of locks.splice(0)) held.release();
  other?.kill("SIGKILL");
  other = null;
  rmSync(userData, { recursive: true, force: true });
});

async function lock(argv: string[]): Promise<InstanceLock | null> {
  const held = await lockInstance(userData, argv);
  if (held) locks.push(held);
  return held;
}

/** Another process that holds the lock until it is killed. */
async function startOther(): Promise<ChildProcess> {
  // The interval keeps the child alive, since the lock's server is unreferenced and would let the
  // process end.
  const script = `
    import { lockInstance } from ${JSON.stringify(import.meta.resolve("./instance-lock.ts"))};
    const lock = await lockInstance(${JSON.stringify(userData)}, []);
    console.log(lock ? "held" : "refused");
    setInterval(() => {}, 1000);`;
  other = spawn(process.execPath, ["--input-type=module", "--eval", script], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // Waits for the child's first output, so the lock is surely held when this function returns.
  const [output] = (await once(other.stdout!, "data")) as [Buffer];
  expect(output.toString()).toBe("held\n");
  return other;
}

// The second folder name has 100 characters, which pushes the socket's path over the limit of 103
// bytes and so tests the other form of the address.
test.each(["", "long".repeat(25)])(
  "a second start hands its arguments to the first one (%s)",
  async (folder) => {
    userData = join(userData, folder);
    const first = await lock([]);
    const received: string[][] = [];
    first!.on("second-instance", (argv) => received.push(argv));
    // The text makes about 200,000 bytes of JSON, too much for a single read, so the reader has to
    // join chunks. Its line breaks are escaped by JSON and can't end a protocol line early.
    const argv = ["morvint", "--flag", `morvint://add-prompt?data=${"ä\n".repeat(50_000)}`];
    expect(await lock(argv)).toBeNull();
    expect(await tellRunningInstance(userData, ["again"])).toBe(true);
    expect(received).toEqual([argv, ["again"]]);

    first!.release();
    expect(await tellRunningInstance(userData, [])).toBe(false);
    expect(await lock([])).not.toBeNull();
  },
);

test("a killed instance leaves nothing in the way, and one of many next starts wins", async () => {
  const holder = await startOther();
  expect(await lock([])).toBeNull();
  holder.kill("SIGKILL");
  // Until the process is gone its socket may still accept connections, and the new starts could
  // find a dying holder.
  await once(holder, "exit");
  // All ten may meet the socket file left by the killed process. One replaces it, and the other
  // nine must hand over to that one and get null.
  const results = await Promise.all(Array.from({ length: 10 }, (_, index) => lock([`${index}`])));
  expect(results.filter(Boolean)).toHaveLength(1);
  expect(await lock([])).toBeNull();
});

test.runIf(process.platform === "linux").each(["", "long".repeat(25)])(
  "its address is in the user's own folder (%s)",
  async (folder) => {
    userData = join(userData, folder);
    await lock([]);
    // This holds for the long path too: Linux reaches the same folder through `/proc/self/fd`, so
    // the file still appears in it.
    expect(readdirSync(userData)).toContain("instance.sock");
  },
);

test("one of many starts at the same time wins", async () => {
  const results = await Promise.all(Array.from({ length: 10 }, (_, index) => lock([`${index}`])));
  expect(results.filter(Boolean)).toHaveLength(1);
});

test("gives nothing away to a program that does not know the secret", async () => {
  const first = await lock([]);
  const received: string[][] = [];
  first!.on("second-instance", (argv) => received.push(argv));
  // The first instance read its secret when it started and keeps it in memory. The next start
  // reads the new file, finds that the proof doesn't match and throws before it sends its
  // arguments.
  writeFileSync(join(userData, "instance.key"), "another secret");
  await expect(lock(["morvint://login?token=secret"])).rejects.toThrow("Another program");
  expect(received).toEqual([]);
});
