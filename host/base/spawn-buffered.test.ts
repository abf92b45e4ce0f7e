/*
 * Runs real shell commands through spawnBuffered and checks how they end: by themselves, after an
 * abort or a timeout, or by force. Several commands print process ids, so that a test can ask
 * later whether those processes still live. A fake clock skips the grace period before SIGKILL.
 * The last tests feed TailOutputBuffer directly.
 */
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { isAlive } from "#testing/processes.ts";
import { spawnBuffered } from "./spawn-buffered.ts";
import { TailOutputBuffer } from "./tail-output-buffer.ts";

afterEach(() => void vi.useRealTimers());

/** Runs a line that prints process ids and then "ready", and aborts it at that point. */
function abortWhenReady(command: string) {
  const controller = new AbortController();
  const aborted = new Promise((resolve) => controller.signal.addEventListener("abort", resolve));
  const onStdout = (text: string) => text.includes("ready") && controller.abort();
  return { aborted, result: spawnBuffered({ command, signal: controller.signal, onStdout }) };
}

test("an abort ends all descendants: orphans, and those in a group of their own", async () => {
  // The subshell ends at once, so this sleep has lost its parent before the abort comes.
  const orphan = "(sleep 600 >/dev/null 2>&1 & echo $!)";
  // The inner shell expands $$, and exec keeps that id for sleep; wait keeps the outer shell
  // running until the abort.
  const ownGroup = "setsid sh -c 'echo $$ ready; exec sleep 600' & wait";
  const { stdout, aborted } = await abortWhenReady(`${orphan}; ${ownGroup}`).result;
  const pids = stdout.match(/\d+/g)?.map(Number) ?? [];
  expect([aborted, pids.length]).toEqual([true, 2]);
  await expect.poll(() => pids.filter(isAlive)).toEqual([]);
});

test("a process that ignores SIGTERM is killed five seconds later", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const run = abortWhenReady("trap '' TERM; echo $$ ready; sleep 600");
  // The event has reached spawnBuffered's own listener before this continues, so the timer for
  // SIGKILL is set when the clock jumps.
  await run.aborted;
  vi.advanceTimersByTime(5_000);
  vi.useRealTimers();
  const { stdout, ...result } = await run.result;
  // The forced kill gives this result without waiting for the process to close, hence the poll
  // below.
  expect(result).toMatchObject({ code: null, signal: "SIGKILL" });
  await expect.poll(() => isAlive(Number.parseInt(stdout))).toBe(false);
});

test("a descendant that ignores SIGTERM is killed although its parent has ended", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const stubborn = `trap "" TERM; echo $$ ready; exec sleep 600 >/dev/null 2>&1`;
  // After exec, sleep holds no pipe, so the result arrives once the parent has ended; the timer
  // for SIGKILL must outlast it.
  const { stdout } = await abortWhenReady(`sh -c '${stubborn}' & wait`).result;
  vi.advanceTimersByTime(5_000);
  vi.useRealTimers();
  await expect.poll(() => isAlive(Number.parseInt(stdout))).toBe(false);
});

test("what a command leaves in the background is not waited for, and can go on printing", async () => {
  const server = "while sleep 0.1; do echo tick || exit; done";
  const { code, stdout } = await spawnBuffered({ command: `(${server}) & echo $!; exit 3` });
  const pid = Number.parseInt(stdout);
  onTestFinished(() => void process.kill(pid));
  expect(code).toBe(3);
  await wait(500);
  expect(isAlive(pid)).toBe(true);
});

test.each([
  [{ command: "echo out; echo err >&2; exit 3" }, { code: 3, stdout: "out\n", stderr: "err\n" }],
  [{ command: "echo", args: ["$HOME; ls"] }, { stdout: "$HOME; ls\n" }],
  [
    { command: "sleep 600", timeoutMs: 10 },
    { timedOut: true, aborted: false },
  ],
  [
    { command: "echo never", signal: AbortSignal.abort() },
    { aborted: true, stdout: "" },
  ],
  [
    { command: "echo long", maxOutputBytes: 2, captureOutputOnSuccess: false },
    { stdout: "", stdoutTruncated: true },
  ],
])("%j", async (options, result) => {
  expect(await spawnBuffered(options)).toMatchObject(result);
});

// The empty args matter: without them a shell would start, and report the missing program by its
// exit code.
test("a program that can't be started rejects", async () => {
  await expect(spawnBuffered({ command: "no-such-program", args: [] })).rejects.toMatchObject({
    name: "BufferedProcessSpawnError",
  });
});

const marker = "[... earlier output truncated ...]";
test.each([
  [4, ["ab"], "ab"],
  [4, ["ab", "cd"], "abcd"],
  [4, ["abc", "de", "f"], `${marker}\ncdef`],
  [4, ["a", "bcdefg"], `${marker}\ndefg`],
  [4, ["€", "€"], `${marker}\n€`],
  [0, ["a"], marker],
])("a buffer of %i bytes keeps of %j", (maxBytes, pieces, text) => {
  // The limit counts bytes: € takes three, so the last four of six begin inside the first sign,
  // whose remainder is dropped.
  const buffer = new TailOutputBuffer(maxBytes);
  for (const piece of pieces) buffer.append(piece);
  expect(buffer.toString()).toBe(text);
});

test("lines in an old encoding are read among others", () => {
  const buffer = new TailOutputBuffer();
  buffer.append("Fund€:\n");
  // In UTF-8 the bytes of "Ã©" would be a valid "é", but É beside them is invalid, so the whole
  // line counts as the old encoding.
  buffer.append(Buffer.from("Hôpital;27 300\nCafé\nÉÉ Ã©\nplain\n", "latin1"));
  buffer.append("€ cut: ");
  buffer.append(Buffer.from("€").subarray(0, 2));
  expect(buffer.toString()).toBe("Fund€:\nHôpital;27 300\nCafé\nÉÉ Ã©\nplain\n€ cut: \ufffd");
});
