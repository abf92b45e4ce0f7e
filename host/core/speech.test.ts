/*
 * Runs SystemSpeech against shell scripts placed in a temporary folder that is made anew for each
 * test. The scripts append what they were given to a shared log and keep running until a marker
 * file exists, so a test decides when speech ends and reads from the log what was started, and in
 * which order.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { SystemSpeech } from "./speech.ts";

let folder: string;
let programs: { spdSay: string; espeak: string; say: string };

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "speech-"));
  const [spdSay, espeak, say] = ["spd-say", "espeak-ng", "say"].map((name) => join(folder, name));
  programs = { spdSay: spdSay!, espeak: espeak!, say: say! };
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** A program that notes its arguments and its text; it speaks until the file "spoken" exists. */
function install(program: keyof typeof programs, exitCode = 0): void {
  // A cancel call is noted and ends at once, without reading input or waiting. Otherwise "$(cat)"
  // returns only when standard input is closed, so a log line proves that the whole text arrived;
  // it also drops the final newline.
  const script = `#!/bin/sh
    [ "$1" = --cancel ] && echo cancel >> ${folder}/log && exit
    echo "$*|$(cat)|" >> ${folder}/log
    while [ ! -e ${folder}/spoken ]; do sleep 0.02; done
    exit ${exitCode}`;
  writeFileSync(programs[program], script);
  chmodSync(programs[program], 0o755);
}

const calls = () =>
  existsSync(join(folder, "log")) ? readFileSync(join(folder, "log"), "utf8").split("\n") : [];
const endSpeech = () => writeFileSync(join(folder, "spoken"), "");

const spdSayArgs = ["--pipe-mode", "--priority", "text", "--wait"];

// In the first row both programs exist and spd-say wins, because it stands first in the list of
// engines. A program of another platform is not considered, hence null for "say" on Linux; on
// macOS the language is ignored.
test.each<[NodeJS.Platform, (keyof typeof programs)[], string | undefined, string[] | null]>([
  ["linux", ["espeak", "spdSay"], "de", ["spd-say", ...spdSayArgs, "--language", "de"]],
  ["linux", ["espeak"], "de", ["espeak-ng", "--stdin", "-v", "de"]],
  ["linux", ["espeak"], undefined, ["espeak-ng", "--stdin"]],
  ["linux", ["say"], undefined, null],
  ["darwin", ["say"], "de", ["say", "-f", "-"]],
  ["win32", ["say", "spdSay"], undefined, null],
])("on %s with %j and language %s the engine is %j", (platform, installed, language, expected) => {
  for (const program of installed) install(program);
  const engine = new SystemSpeech(platform, programs).findSpeechEngine(language);
  expect(engine && [engine.executable.slice(folder.length + 1), ...engine.args]).toEqual(expected);
});

test("a new text takes the place of the one being spoken, and stopping is no failure", async () => {
  // The service has two seconds to become silent, which a busy machine takes to start it. A poll
  // would move the clock.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const speaks = (text: string) => `${spdSayArgs.join(" ")}|${text}|`;
  const isSpoken = async (text: string) => {
    while (!calls().includes(speaks(text))) await setImmediate();
  };
  install("spdSay");
  const speech = new SystemSpeech("linux", programs);
  // Nothing is being spoken yet, so this must not run the cancel command; otherwise the log would
  // begin with one "cancel" too many.
  speech.dispose();
  // The newline and the mark form one run, which becomes a single space: "- one QUIT" arrives as
  // one line.
  const first = speech.speakWithSystemEngine("- one\n!-!QUIT");
  await isSpoken("- one QUIT");
  // Kills the first speaker, whose promise must then resolve although its program did not end with
  // code 0.
  const second = speech.speakWithSystemEngine("two");
  await first;
  await isSpoken("two");
  speech.dispose();
  await second;
  const last = speech.speakWithSystemEngine("three");
  // Written before the third script looks for it, so that one ends without waiting.
  endSpeech();
  await last;
  // The service is silent before it gets the next text.
  const spoken = calls().filter((call) => call !== "");
  expect(spoken.slice(0, 4)).toEqual(["cancel", speaks("- one QUIT"), "cancel", speaks("two")]);
  expect(spoken.at(-1)).toBe(speaks("three"));
});

test("says why nothing was spoken", async () => {
  const speak = () => new SystemSpeech("linux", programs).speakWithSystemEngine("text");
  await expect(speak()).rejects.toMatchObject({ kind: "precondition" });
  // With the marker already there, the script goes straight to its exit code 1.
  endSpeech();
  install("espeak", 1);
  await expect(speak()).rejects.toThrow("through the system speech engine");
  // The file still exists, so it is chosen as the engine, but it cannot be executed: the failure
  // comes from the "error" event instead of an exit code.
  chmodSync(programs.espeak, 0o644);
  await expect(speak()).rejects.toThrow("Voice playback failed: spawn");
});
