/*
 * Times the agent's tools in a generated app of 5,000 files, mostly beside a bare program that
 * does the same work. One app serves the search, type check and command notes, while the tool
 * steps run whole chat turns against a model server in a worker thread. Each helper hands a pair
 * of functions to `compare`, or times two calls itself, and returns a figure to which
 * `benchmarkAgent` mostly adds an aim. The measurements run one after another, so that they do not
 * compete for the machine.
 */
import { execFile } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { promisify } from "node:util";
import { Worker } from "node:worker_threads";
import { createOpenAICompatible } from "@ai-sdk/openai-compatible";
import { rgPath } from "@vscode/ripgrep";
import { isStepCount, streamText } from "ai";
import { codeExplorer } from "#host/agent/code-explorer/code-explorer.ts";
import { searchCodeSymbols } from "#host/agent/code-index/symbol-index.ts";
import { noServices } from "#host/agent/test-support/test-turn.ts";
import { installTypeScript, tsconfig } from "#host/agent/test-support/test-typescript.ts";
import { createExecutor } from "#host/agent/tool-set/executor.ts";
import { objectToolSchema } from "#host/agent/tool-set/described-input.ts";
import { grepTool } from "#host/agent/tools/files/grep.ts";
import type { LocalAgentToolOptions } from "#host/agent/tool-set/options.ts";
import { listCatalogTools } from "#host/agent/tools/index.ts";
import { runTypeCheck } from "#host/agent/type-checks/run-type-check.ts";
import { recordChange, wholeProject } from "#host/apps/changes/record.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { buildSystemPrompt } from "#host/chat/prompts/index.ts";
import { applicationFolder } from "#host/core/project-files.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { TestChat } from "#testing/chat.ts";
import type { TestApp, TestHost } from "#testing/host.ts";
import { KnownFiles } from "#host/chat/known-files/known-files.ts";
import { benchHost } from "./host.ts";
import { compare, type Figure, longestWait, timed } from "./measure.ts";

const run = promisify(execFile);

/** The agent's tools in a large app, and a turn that calls many of them. */
export async function benchmarkAgent(): Promise<Figure[]> {
  const host = await benchHost();
  const app = host.addApp({ ...sourceFiles(5000), "tsconfig.json": tsconfig });
  installTypeScript(app.folder, 6);
  // Listed last but taken first, before any other measurement has worked in this folder.
  const wait = await longestWait(() => searchCodeSymbols(app.folder, "total"));
  return [
    { ...(await compareGrep(app)), aim: 1.3 },
    { ...(await compareTypeCheck(app, host.home)), aim: 1.2 },
    { ...(await compareCommandNotes(app)), aim: 3 },
    { ...(await compareExplorations()), aim: 0.2 },
    // A placeholder does no work, but passes through everything that surrounds a tool.
    { ...(await compareToolSteps(host, "enable_nitro", "empty")), aim: 2 },
    await compareToolSteps(host, "read_file", "file-reading"),
    {
      what: "longest wait of others while 5,000 files are indexed",
      ours: wait,
      unit: "ms",
      aim: 50,
    },
  ];
}

/** One file in a hundred holds the text that is searched. */
function sourceFiles(count: number): Record<string, string> {
  // For n = 3 this gives `total3`, which returns the number of prices plus 3. The names all begin
  // with "total", the text that the symbol search asks for.
  const declaration = (n: number) =>
    `export function total${n}(prices: number[]) {\n  return prices.length + ${n};\n}\n`;
  const code = Array.from({ length: 10 }, (_, n) => declaration(n)).join("\n");
  // Each of the 50 folders gets 100 files. The needle is in files 0, 100, 200 and so on, 50 of
  // them, and these all land in `src/0`, since a multiple of 100 is also one of 50.
  const files = Array.from(
    { length: count },
    (_, n) => [`src/${n % 50}/part-${n}.ts`, n % 100 ? code : `${code}// needle\n`] as const,
  );
  return Object.fromEntries(files);
}

/**
 * Calls the tool through its executor, as a turn would, but with options made by hand. The bare
 * side has to find the needle: ripgrep exits with 1 when nothing matches, and `run` then rejects.
 */
function compareGrep({ id, folder }: TestApp): Promise<Figure> {
  const options: LocalAgentToolOptions = {
    appId: id,
    // The work gets the folder directly, so nothing but the tool and its executor is timed.
    inFolder: async (work) => work(folder),
    chatId: 0,
    requestId: "bench",
    knownFiles: new KnownFiles(),
    chatMode: "local-agent",
    sender: undefined,
    readConsents: () => ({}),
    prompt: "",
    onFilesChanged() {},
  };
  const grep = createExecutor(grepTool, options, 8000);
  return compare(
    "grep in 5,000 files | ripgrep",
    () => grep({ query: "needle" }, {}),
    () => run(rgPath, ["--ignore-case", "--fixed-strings", "needle", "."], { cwd: folder }),
  );
}

/** A command may change any file, so an undo needs to know them all before and after it. */
function compareCommandNotes({ folder }: TestApp): Promise<Figure> {
  // The command itself is an empty function, so that only the notes before and after it take time.
  return compare(
    "what is noted around a command in 5,000 files | git status",
    () => recordChange({ folder, record: "bench" }, wholeProject, async () => {}),
    () => run("git", ["status", "--porcelain"], { cwd: folder }),
  );
}

function compareTypeCheck({ folder }: TestApp, scratch: string): Promise<Figure> {
  // An incremental check writes its state to a file even with `--noEmit`. That file goes to the
  // scratch folder, so that it does not become part of the app, and a later run can start from it.
  const args = [
    "--noEmit",
    "--incremental",
    "--tsBuildInfoFile",
    join(scratch, "bare.tsbuildinfo"),
  ];
  // The bare side runs the compiler installed in the app, as its path is relative to `cwd`.
  // `installTypeScript` must have run before.
  return compare(
    "type check of 5,000 files | bare compiler",
    () => runTypeCheck({ appPath: folder, mayRunTools: true }),
    () =>
      run("node", ["node_modules/typescript/bin/tsc", ...args], {
        cwd: folder,
        env: userEnvironment(),
      }),
  );
}

async function compareExplorations(): Promise<Figure> {
  const explore = (query: string) =>
    timed(() =>
      codeExplorer.requestCodeExploration({
        appPath: applicationFolder,
        mayRunTools: true,
        tsconfigPath: "host/tsconfig.json",
        query,
      }),
    );
  // The order gives the figure its meaning: the first call pays for whatever has to be set up, and
  // the second can use what remains of it. Their questions differ, so the second is no mere
  // repetition.
  const bare = await explore("where is a chat created");
  const ours = await explore("restart the app");
  return { what: "second exploration of our own host | the first", ours, bare, unit: "ms" };
}

/**
 * Both sides talk to the same server in a worker, which keeps its work off the thread that is
 * measured. Our turn finds it through `OLLAMA_HOST`, the bare client through its base URL.
 */
async function compareToolSteps(host: TestHost, tool: string, kind: string): Promise<Figure> {
  const server = new Worker(new URL("./turns-server.ts", import.meta.url));
  // `once` gives the arguments of the event as a list, here only the port. It rejects if the
  // worker fails first, so a broken server does not leave the benchmark waiting.
  const [port] = (await once(server, "message")) as [number];
  process.env.OLLAMA_HOST = `http://127.0.0.1:${port}`;
  // The limit of 200 steps, the same as for the bare client below, leaves room for the 100 that
  // the prompt asks for.
  writeSettings({ selectedModel: { provider: "ollama", name: "fast" }, maxToolCallSteps: 200 });
  const appId = host.addApp().id;
  const prompt = `Take 100 steps with ${tool}`;

  // Each turn has a new chat, so that no history of earlier turns is sent along. A turn that ended
  // early would look fast, hence the error for any other outcome.
  const turn = async () => {
    const chat = await TestChat.open(host.window, host.addChat(appId, { chatMode: "local-agent" }));
    const { outcome } = await chat.send(prompt);
    if (outcome !== "completed") throw new Error(`The turn ended as ${outcome}.`);
  };
  // Has the definitions and instructions of our tools, so that both send about as much.
  const tools = Object.fromEntries(
    listCatalogTools(noServices).map(({ name, description, input }) => [
      name,
      { description, inputSchema: objectToolSchema(input), execute: () => "" },
    ]),
  );
  const instructions = buildSystemPrompt({
    chatMode: "local-agent",
    toolNames: Object.keys(tools),
  });
  const bareTurn = async () => {
    const model = createOpenAICompatible({ name: "bare", baseURL: `http://127.0.0.1:${port}/v1` })(
      "fast",
    );
    const { stream } = streamText({
      model,
      instructions,
      prompt,
      tools,
      stopWhen: isStepCount(200),
    });
    // The stream has to be read to its end for the steps to run. Errors arrive in it as parts and
    // would otherwise pass unnoticed.
    for await (const part of stream) if (part.type === "error") throw part.error;
  };
  try {
    // Without `await`, the `finally` block would end the server while the turns still need it.
    return await compare(`100 ${kind} tool steps | bare client, empty tools`, turn, bareTurn);
  } finally {
    await server.terminate();
  }
}
