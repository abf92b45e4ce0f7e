import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { vi } from "vitest";

/** False also for a process that has ended and only waits for a parent to take note of it. */
export function isAlive(pid: number): boolean {
  try {
    if (process.platform === "linux") {
      // Tests ask again and again, and to start `ps` costs a hundred times as much as to read this.
      const status = readFileSync(`/proc/${pid}/status`, "utf8");
      // By now the id may be that of a thread.
      return status.includes(`\nTgid:\t${pid}\n`) && !/^State:\s*[XZ]/m.test(status);
    }
    const state = execFileSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" });
    return !state.trim().startsWith("Z");
  } catch {
    return false;
  }
}

/** Kills a process alone, and waits until the programs that it has started have ended by themselves. */
export async function killAlone(child: ChildProcess): Promise<void> {
  const closed = child.exitCode === null && once(child, "close");
  // Stopped, it starts no more of them.
  child.kill("SIGSTOP");
  const listing = execFileSync("ps", ["-A", "-o", "ppid=,pid="], { encoding: "utf8" });
  child.kill("SIGKILL");
  await closed;
  const started = [...listing.matchAll(/^ *(\d+) +(\d+)$/gm)].flatMap(([, parent, pid]) =>
    Number(parent) === child.pid ? Number(pid) : [],
  );
  await vi.waitUntil(() => !started.some(isAlive));
}

/**
 * Deletes a folder that nothing uses any more, while other tests go on: one that holds packages or databases
 * may take longer than its tests. What has just ended may still write there, so it tries again.
 */
export function deleteMeanwhile(folder: string): void {
  const steps = 'for n in 1 2 3 4 5 6 7 8 9; do rm -rf "$1" && exit; sleep 1; done';
  // A test may have changed the search path.
  const env = { PATH: "/usr/bin:/bin" };
  spawn("/bin/sh", ["-c", steps, "sh", folder], { detached: true, stdio: "ignore", env }).unref();
}
