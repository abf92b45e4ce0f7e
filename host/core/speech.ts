import type { ChildProcess } from "node:child_process";
import { existsSync } from "node:fs";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { startProcess } from "#host/base/processes.ts";
import { runProgram } from "#host/base/run-program.ts";

/**
 * A program that reads aloud what it gets on its standard input: other users of the machine see a command
 * line.
 */
export interface SpeechEngine {
  executable: string;
  args: string[];
}

interface SpeechPrograms {
  spdSay: string;
  espeak: string;
  say: string;
}

const systemPrograms: SpeechPrograms = {
  spdSay: "/usr/bin/spd-say",
  espeak: "/usr/bin/espeak-ng",
  say: "/usr/bin/say",
};

interface Utterance {
  speaker: ChildProcess | null;
}

// A speech service that does not answer must not keep the next text waiting.
const cancelTimeoutMs = 2_000;

/** Reads texts aloud with the operating system's own program, one at a time. */
export class SystemSpeech {
  readonly #platform: NodeJS.Platform;
  readonly #programs: SpeechPrograms;
  #current: Utterance | null = null;

  constructor(platform: NodeJS.Platform = process.platform, programs = systemPrograms) {
    this.#platform = platform;
    this.#programs = programs;
  }

  findSpeechEngine(language?: string): SpeechEngine | null {
    return this.#engines(language).find(({ executable }) => existsSync(executable)) ?? null;
  }

  /** Ends when the text has been spoken, or when it was stopped or replaced by another one. */
  async speakWithSystemEngine(text: string, language?: string): Promise<void> {
    const silence = this.#silence();
    const engine = this.findSpeechEngine(language);
    if (!engine)
      throw new VelkrinStudioError(
        "No native text-to-speech engine is available.",
        ErrorKind.Precondition,
      );
    const utterance: Utterance = { speaker: null };
    this.#current = utterance;
    // A service that is still told to be silent would drop the new text too.
    await silence;
    if (this.#current !== utterance) return;
    utterance.speaker = startProcess(engine.executable, engine.args, {
      stdio: ["pipe", "ignore", "ignore"],
    });
    // For the speech service, each line is a message of its own, and this mark begins a command.
    utterance.speaker.stdin?.end(`${text.replace(/(?:\s|!-!)+/g, " ")}\n`);
    const failure = await failureOf(utterance.speaker);
    if (this.#current !== utterance) return;
    this.#current = null;
    if (failure) throw new VelkrinStudioError(failure, ErrorKind.External);
  }

  stopSpeaking(): void {
    void this.#silence();
  }

  /** For the end of the application: a speech service that does not run yet must not be started. */
  dispose(): void {
    if (this.#current) this.stopSpeaking();
  }

  async #silence(): Promise<void> {
    this.#current?.speaker?.kill();
    this.#current = null;
    const { spdSay } = this.#programs;
    if (this.#platform !== "linux" || !existsSync(spdSay)) return;
    // The speech service goes on with what it has taken over, also without the program.
    await runProgram(spdSay, ["--cancel"], { timeoutMs: cancelTimeoutMs }).catch(() => {});
  }

  #engines(language: string | undefined): SpeechEngine[] {
    const { spdSay, espeak, say } = this.#programs;
    if (this.#platform === "linux")
      return [
        {
          executable: spdSay,
          args: ["--pipe-mode", "--priority", "text", "--wait", ...option("--language", language)],
        },
        { executable: espeak, args: ["--stdin", ...option("-v", language)] },
      ];
    return this.#platform === "darwin" ? [{ executable: say, args: ["-f", "-"] }] : [];
  }
}

function failureOf(speaker: ChildProcess): Promise<string | null> {
  return new Promise((resolve) => {
    speaker.on("error", (error) => resolve(`Voice playback failed: ${error.message}`));
    speaker.on("exit", (code) =>
      resolve(code === 0 ? null : "Voice playback failed through the system speech engine."),
    );
  });
}

function option(name: string, value: string | undefined): string[] {
  return value === undefined ? [] : [name, value];
}
