import { z } from "zod";
import { errorMessage } from "#bridge/shared/errors.ts";
import { folderForWork } from "#host/apps/app-records.ts";
import { createLogger } from "#host/base/logging.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { killPtyProcess, type Pty, spawnPty } from "#host/runner/processes/pty.ts";
import { ptySessionManager } from "#host/runner/terminal/session-manager.ts";
import { terminalType } from "#host/runner/terminal/shell.ts";
import {
  type AppMessage,
  buildMessage,
  type ReceivedMessage,
  type SendMessage,
} from "../messages.ts";
import { findWorkspace, optionalText } from "./ids.ts";

const log = createLogger("morvint-local-engine");

const interrupt = "\u0003";

/** With this many pieces on their way the shell waits, so that a flood does not fill the memory. */
const maxUnsentPieces = 32;

const commandSchema = z.object({ command: optionalText, workspaceId: optionalText });

type Report = (output: object, kind?: AppMessage["kind"]) => Promise<void>;

interface Terminal {
  pty: Pty;
  /** Sends to whoever typed the latest command. */
  report: Report;
}

/** One interactive shell for each workspace, shared by all phones and kept until it exits. */
export class RemoteTerminals {
  readonly #terminals = new Map<string, Terminal>();

  async execute(request: ReceivedMessage, send: SendMessage): Promise<void> {
    const { command, workspaceId } = commandSchema.parse(request.payload);
    if (!command?.trim()) return;
    const key = workspaceId || "__default__";
    const address = { sessionId: key, commandId: `cmd_${request.messageId}` };
    const report: Report = (output, kind = "stream") =>
      send(buildMessage(kind, "terminal.output", { ...address, ...output }, request)).catch(
        (error: unknown) => log.warn("Terminal output was not delivered:", errorMessage(error)),
      );
    try {
      const terminal = this.#terminals.get(key) ?? this.#start(key, workspaceId, report);
      terminal.report = report;
      terminal.pty.write(command === interrupt ? command : `${command}\r`);
    } catch (error) {
      const text = `Failed to run command: ${errorMessage(error)}`;
      await report({ stream: "system", text, exitCode: 1 }, "response");
    }
  }

  dispose(): void {
    for (const { pty } of this.#terminals.values()) killPtyProcess(pty);
    this.#terminals.clear();
  }

  #start(key: string, workspaceId: string | undefined, report: Report): Terminal {
    const app = findWorkspace(workspaceId);
    const env = userEnvironment();
    const [shell, ...args] =
      process.platform === "win32" ? [env.COMSPEC || "cmd.exe"] : [env.SHELL || "/bin/bash", "-i"];
    const pty = spawnPty(shell, args, {
      name: terminalType,
      cols: 48,
      rows: 32,
      cwd: app ? folderForWork(app) : process.cwd(),
      env: { ...env, TERM: terminalType },
    });
    if (app) ptySessionManager.adopt(app.id, pty);
    const terminal = { pty, report };
    this.#terminals.set(key, terminal);

    let unsent = 0;
    pty.onData((text) => {
      if (++unsent === maxUnsentPieces) pty.pause();
      void terminal.report({ stream: "stdout", text }).then(() => {
        if (unsent-- === maxUnsentPieces) pty.resume();
      });
    });
    pty.onExit(({ exitCode, signal }) => {
      this.#terminals.delete(key);
      const text = `Shell exited with code ${exitCode}${signal ? ` (signal ${signal})` : ""}`;
      void terminal.report({ stream: "system", text, exitCode });
    });
    return terminal;
  }
}
