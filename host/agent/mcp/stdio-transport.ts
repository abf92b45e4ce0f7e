import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { once } from "node:events";
import {
  type JSONRPCMessage,
  ReadBuffer,
  serializeMessage,
  type Transport,
} from "@modelcontextprotocol/client";
import { errorMessage } from "#bridge/shared/errors.ts";
import { killProcessTree, startProcess } from "#host/base/processes.ts";
import { withTimeLimit } from "#host/base/time-limit.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { searchPathReady } from "#host/runner/node/search-path.ts";
import { resolveSpawnCommand } from "#host/runner/processes/spawn-command.ts";

const exitWaitMs = 700;
const keptErrorOutput = 500;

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
  /** Why the server went away by itself. */
  failure: string | undefined;

  readonly #program: ServerProgram;
  readonly #buffer = new ReadBuffer();
  #child: ChildProcessWithoutNullStreams | undefined;
  #closing: Promise<void> | undefined;

  constructor(program: ServerProgram) {
    this.#program = program;
  }

  async start(): Promise<void> {
    await searchPathReady();
    if (this.#closing) throw new Error("The connection was closed.");
    const { command, args } = resolveSpawnCommand(this.#program.command, this.#program.args);
    const child = startProcess(command, args, {
      env: { ...userEnvironment(), ...this.#program.env },
    });
    this.#child = child;
    let errorOutput = "";
    child.stdout.on("data", (chunk: Buffer) => this.#receive(chunk));
    child.stderr.setEncoding("utf8").on("data", (text: string) => {
      errorOutput = (errorOutput + text).slice(-keptErrorOutput);
    });
    child.on(
      "error",
      (error) => (this.failure ??= `Could not start "${command}": ${error.message}`),
    );
    child.once("exit", (code, signal) => {
      if (!this.#closing)
        this.failure ??= `The server exited (${code ?? signal}). ${errorOutput}`.trim();
      void this.close();
    });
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
      const closed = once(child, "close").catch(() => {});
      await killProcessTree(child);
      child.stdin.end();
      await withTimeLimit(closed, exitWaitMs).catch(() => {});
      await killProcessTree(child, "SIGKILL");
    }
    this.onclose?.();
  }

  #receive(chunk: Buffer): void {
    if (this.#closing) return;
    try {
      this.#buffer.append(chunk);
    } catch (error) {
      this.failure ??= `The server sent too much: ${errorMessage(error)}`;
      return void this.close();
    }
    for (;;) {
      try {
        const message = this.#buffer.readMessage();
        if (!message) return;
        this.onmessage?.(message);
      } catch (error) {
        // Servers print other lines too.
        this.onerror?.(new Error(errorMessage(error)));
      }
    }
  }
}
