/*
 * Carries MCP messages over the standard input and output of a program that it starts, and ends
 * that program with its children. Output passes through a read buffer to onmessage, while the end
 * of the error output is kept to explain a failure. A failed start, an exit or too much output all
 * lead to the same close, which runs once. A closed transport can't be started again.
 */
import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { once } from "node:events";
import {
  type JSONRPCMessage,
  ReadBuffer,
  serializeMessage,
  type Transport,
} from "@modelcontextprotocol/client";
import { maskedMcpValue } from "#bridge/contracts/mcp.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { killProcessTree, startProcess } from "#host/base/processes.ts";
import { withTimeLimit } from "#host/base/time-limit.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { searchPathReady } from "#host/runner/node/search-path.ts";

/**
 * Milliseconds that the processes get to end by themselves before they are killed.
 */
const exitWaitMs = 700;
const keptErrorOutput = 500;
/** Servers print other lines among their messages, but parsing an endless stream of them stalls the host. */
const maxLinesWithoutMessage = 5000;

interface ServerProgram {
  command: string;
  args: string[];
  env: Record<string, string> | null;
}

/** The library's own transport ends only the process that it started, which is often just npx. */
export class StdioTransport implements Transport {
  onclose?: Transport["onclose"];
  onerror?: Transport["onerror"];
  onmessage?: Transport["onmessage"];

  readonly #program: ServerProgram;
  readonly #buffer = new ReadBuffer();
  #child: ChildProcessWithoutNullStreams | undefined;
  #closing: Promise<void> | undefined;
  #failure: string | undefined;
  #errorOutput = "";
  #linesWithoutMessage = 0;

  constructor(program: ServerProgram) {
    this.#program = program;
  }

  /** Why the server went away by itself. Its last error output is complete once it is closed. */
  get failure(): string | undefined {
    return this.#failure && `${this.#failure}\n${this.#errorOutput}`.trim();
  }

  async start(): Promise<void> {
    await searchPathReady();
    // The transport may have been closed during the wait above, and a program started now would
    // have nobody to end it.
    if (this.#closing) throw new Error("The connection was closed.");
    const { command, args } = this.#program;
    const child = startProcess(command, args, {
      env: { ...userEnvironment(), ...this.#program.env },
    });
    this.#child = child;
    child.stdout.on("data", (chunk: Buffer) => {
      this.#receive(chunk);
      // One chunk for each turn of the event loop, however fast the server writes.
      child.stdout.pause();
      // Other work of the host gets its turn before the next chunk is read.
      setImmediate(() => child.stdout.resume());
    });
    child.stderr.setEncoding("utf8").on("data", (text: string) => {
      // Masked after joining, because a value can arrive in two chunks, and before cutting,
      // because half a value would no longer match.
      this.#errorOutput = this.#withoutSecrets(this.#errorOutput + text).slice(-keptErrorOutput);
    });
    child.on("error", ({ code, message }: NodeJS.ErrnoException) => {
      const reason = code === "ENOENT" ? "no program with this name was found." : message;
      this.#fail(`Could not start "${this.#program.command}": ${reason}`);
    });
    // The code is null if a signal ended the program, so the text has "(3)" or "(SIGKILL)".
    child.once("exit", (code, signal) => this.#fail(`The server exited (${code ?? signal}).`));
    // Rejects if the "error" event comes first, so a failed start throws here, while the handler
    // above notes the readable reason.
    await once(child, "spawn");
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (!this.#child || this.#closing) throw new Error("The connection was closed.");
    this.#child.stdin.write(serializeMessage(message));
  }

  close(): Promise<void> {
    return (this.#closing ??= this.#stop());
  }

  async #stop(): Promise<void> {
    const child = this.#child;
    if (child?.pid !== undefined) {
      // Listens before the first signal, or the event could be missed. It comes once the output
      // streams have ended too, so the error output is complete.
      const closed = once(child, "close").catch(() => {});
      await killProcessTree(child);
      child.stdin.end();
      await withTimeLimit(closed, exitWaitMs).catch(() => {});
      // Runs even if the program closed in time, since some of its children may have ignored the
      // first signal.
      await killProcessTree(child, "SIGKILL");
    }
    this.onclose?.();
  }

  /** Servers like to quote a key or an address that they were given, and their failure is logged. */
  #withoutSecrets(output: string): string {
    // Shorter values stay as they are; replacing a value such as "1" would garble ordinary text.
    const values = Object.values(this.#program.env ?? {}).filter(({ length }) => length >= 8);
    return values.reduce((text, value) => text.replaceAll(value, maskedMcpValue), output);
  }

  #fail(reason: string): void {
    // The first reason stands: an exit that follows from closing is no failure and must not
    // overwrite it.
    if (!this.#closing) this.#failure = reason;
    void this.close();
  }

  #receive(chunk: Buffer): void {
    if (this.#closing) return;
    // Counts line ends: "a\nb\n" splits into three parts and gives 2. With latin1 each byte is one
    // character, so a chunk may end in the middle of a longer one.
    this.#linesWithoutMessage += chunk.toString("latin1").split("\n").length - 1;
    if (this.#linesWithoutMessage > maxLinesWithoutMessage)
      return this.#fail("The server sent too much output that is no MCP message.");
    try {
      this.#buffer.append(chunk);
    } catch (error) {
      return this.#fail(`The server sent too much: ${errorMessage(error)}`);
    }
    for (;;) {
      try {
        const message = this.#buffer.readMessage();
        if (!message) return;
        // Only an unbroken run of other lines counts against the limit.
        this.#linesWithoutMessage = 0;
        this.onmessage?.(message);
      } catch (error) {
        // The loop goes on after an error, so messages behind a bad line in the same chunk still
        // arrive.
        this.onerror?.(new Error(errorMessage(error)));
      }
    }
  }
}
