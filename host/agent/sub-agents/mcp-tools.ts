/*
 * Turns the tools of the named MCP servers into tools for one sub-agent run, each wrapped in a
 * guard. Loading matches names to enabled servers, fetches their lists side by side and gives
 * every tool a unique name. A call then passes the check for repeats, the mission gate and the
 * user's consent, in this order, before it reaches the server. What comes back is capped and
 * marked as outside text. The guards of one run share a single record of repeated calls.
 */
import { and, eq } from "drizzle-orm";
import { errorMessage } from "#bridge/shared/errors.ts";
import { recordChange, wholeProject } from "#host/apps/changes/record.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { userInputService } from "#host/chat/user-input/index.ts";
import { db, type McpServerRow, mcpToolConsents } from "#host/core/database/index.ts";
import { listMcpServersFor, mcpToolName } from "../mcp-servers.ts";
import { passMissionGate } from "../missions/gate.ts";
import type { McpClients, McpTool } from "../services.ts";
import { mcpToolSchema } from "../tool-set/described-input.ts";
import type { LocalAgentToolOptions } from "../tool-set/options.ts";
import { markOutsideText } from "#bridge/shared/outside-text.ts";
import { markMcpResult } from "../tool-set/outside-text.ts";
import { RepeatedCalls } from "../tool-set/repeated-calls.ts";
import type { AgentToolSet, ToolExecutor } from "../tool-set/tool.ts";
import { capMcpResult } from "./cap-mcp-result.ts";
import type { McpCall, McpCallJudge } from "./mcp-call-judge.ts";
import { type SubAgentRole, subAgentRoleBudgets, subAgentTextCap } from "./roles.ts";

const log = createLogger("agent-orchestrator");

/** The sub-agent run that the tools are for. */
export interface McpRun {
  /**
   * Decides how long a result may be, through its context budget, and is the default bot at the
   * mission gate.
   */
  role: SubAgentRole;
  options: LocalAgentToolOptions;
  /** Approves safe calls in the user's place. */
  judge?: McpCallJudge;
}

/** The tools of the named, enabled servers, and a line for each server that has none to give. */
export async function loadSubAgentMcpTools(
  clients: McpClients,
  serverNames: string[],
  run: McpRun,
): Promise<{ tools: AgentToolSet; missing: string[] }> {
  const usable = listMcpServersFor(run.options.chatId);
  // Nothing keeps the user from giving two servers one name.
  const serversCalled = (wanted: string) =>
    usable.filter(({ name }) => name.toLowerCase() === wanted.toLowerCase());
  // Each server catches its own failure, so one that does not answer costs only its own tools and
  // `Promise.all` still yields the others.
  const loading = serverNames.flatMap(serversCalled).map(async (server) => {
    try {
      const served = Object.entries(await clients.listTools(server.id));
      return { tools: served.map(([name, tool]) => ({ server, name, tool })) };
    } catch (error) {
      const { name } = server;
      log.warn(`Failed to fetch MCP tools for server ${name}`, error);
      return { missing: `The MCP server "${name}" does not answer, so its tools are missing.` };
    }
  });
  const loaded = await Promise.all(loading);
  // Only names that match no enabled server; one that matched but failed to answer is reported by
  // its own line instead.
  const unknown = serverNames.filter((wanted) => serversCalled(wanted).length === 0);
  return {
    tools: nameTools(
      loaded.flatMap(({ tools = [] }) => tools),
      run,
    ),
    missing: [
      ...unknown.map((name) => `No MCP server called "${name}" is enabled here.`),
      ...loaded.flatMap(({ missing }) => missing ?? []),
    ],
  };
}

interface ServedTool {
  server: McpServerRow;
  /** As the server names it. */
  name: string;
  tool: McpTool;
}

/** Two servers may have one name, or differ only in letters that no name of a tool may hold. */
function nameTools(all: ServedTool[], run: McpRun): AgentToolSet {
  // Shared by all tools of the run and told apart by the joined name, which is unique, so equal
  // calls of two servers are not counted together.
  const calls = new RepeatedCalls();
  const tools: AgentToolSet = {};
  for (const served of all) {
    const { server, name, tool } = served;
    const wanted = mcpToolName(server.name, name);
    // The first tool keeps the wanted name. If three want `find`, they become `find`, `find_2` and
    // `find_3`. The base is cut to 60 characters before the number is added, so that the number is
    // never lost.
    let joinedName = wanted;
    for (let number = 2; Object.hasOwn(tools, joinedName); number++)
      joinedName = `${wanted.slice(0, 60)}_${number}`;
    // A server name with characters outside printable ASCII is put in front of the description, so
    // the model can still tell whose tool it is.
    const isNamed = /^[ -~]*$/.test(server.name);
    tools[joinedName] = {
      description: [!isNamed && `[${server.name}]`, tool.description].filter(Boolean).join(" "),
      inputSchema: mcpToolSchema(tool.inputSchema),
      execute: guardSubAgentMcpToolCall(served, joinedName, run, calls),
    };
  }
  return tools;
}

/**
 * `end` is told how a call came out, be it a refusal, a result or an error of the tool, so that
 * the next equal call can be compared with it.
 */
function guardSubAgentMcpToolCall(
  served: ServedTool,
  joinedName: string,
  run: McpRun,
  calls: RepeatedCalls,
): ToolExecutor {
  const { server, name, tool } = served;
  const { role, options } = run;
  const isLocal = server.transport === "stdio";
  return async (input, callOptions) => {
    const end = calls.begin(joinedName, input, "acts");
    if (!end)
      return `WARNING: you have already called ${name} with these exact arguments several times, with the same result. Stop repeating and either try a different action or report your current state.`;

    const { abortSignal } = callOptions;
    const gate = await passMissionGate(options, {
      names: [name, joinedName],
      input,
      defaultBot: role,
      abortSignal,
    });
    // A refusal of the gate comes first, so the user is not asked about a call that could not run
    // anyway.
    const refusal =
      gate.refusal ?? (await checkConsent(served, input, run, gate.isApproved, abortSignal));
    // Returned as text, not thrown, so the model reads why the call did not run.
    if (refusal) {
      end(refusal);
      return refusal;
    }
    const cap = subAgentTextCap(subAgentRoleBudgets[role].contextBudget);
    try {
      // Reported only after the gate and the consent, so a refused call never counts as begun.
      if (callOptions.toolCallId) options.onToolCallBegun?.(callOptions.toolCallId);
      const call = () => tool.execute(input, callOptions);
      // The cap comes before the mark, so that cutting a long result cannot cut the mark away.
      const result = capMcpResult(await (isLocal ? recordCall(options, input, call) : call()), cap);
      end(result);
      return markMcpResult(result, server.name);
    } catch (error) {
      end(errorMessage(error));
      // After an abort, the reason of the abort is thrown instead of an error in the server's
      // words.
      callOptions.abortSignal?.throwIfAborted();
      // The server has written this too.
      throw new Error(markOutsideText(errorMessage(error).slice(0, cap), server.name), {
        cause: error,
      });
    }
  };
}

/** A server that runs on this machine may change any file of the project, and take its time. */
function recordCall<T>(
  { appId, requestId: record }: LocalAgentToolOptions,
  input: unknown,
  call: () => Promise<T>,
): Promise<T> {
  const command = { words: JSON.stringify(input) };
  return workInFolder(
    appId,
    "call-mcp-tool",
    async (folder) => (await recordChange({ folder, record, command }, wholeProject, call)).result,
  );
}

/** Returns a refusal, or null when the user lets the call run. */
async function checkConsent(
  { server, name, tool }: ServedTool,
  input: unknown,
  { options, judge }: McpRun,
  isApproved: boolean | undefined,
  signal: AbortSignal | undefined,
): Promise<string | null> {
  const stored = db
    .select()
    .from(mcpToolConsents)
    .where(and(eq(mcpToolConsents.serverId, server.id), eq(mcpToolConsents.toolName, name)))
    .get();
  // The order decides. A stored "always" holds unless the gate says `false`, in which case the
  // user is asked again; a stored "denied" wins even over an approval by the gate.
  if (stored?.consent === "always" && isApproved !== false) return null;
  if (stored?.consent === "denied")
    return `${name} is not allowed by the user's MCP consent settings.`;
  if (isApproved) return null;

  const call: McpCall = {
    serverName: server.name,
    toolName: name,
    toolDescription: tool.description,
    inputPreview: JSON.stringify(input, null, 2),
  };
  // With a judge, the request is "racing": whichever of the user and the judge settles it first
  // ends the wait below.
  const requestId = userInputService.request({
    kind: "mcp-consent",
    chatId: options.chatId,
    serverId: server.id,
    classifier: judge ? "racing" : "none",
    ...call,
  });
  // The user may answer before the judge does.
  const settled = new AbortController();
  // Not awaited, since the user's answer must not wait for it. That is fine without a `catch`
  // because a judge never rejects.
  void judge?.(call, settled.signal).then(({ isSafe, reason }) =>
    userInputService.classifierDecided(requestId, isSafe, reason),
  );
  const answer = await userInputService.park(requestId, signal);
  // Stops a judge that is still at work once the request is settled.
  settled.abort();
  if (!answer) return `The user has not answered whether ${name} may run, so it was not run.`;
  // Any decision of the user but "decline" lets the call run; an answer of any other kind than
  // these two counts as declined.
  const isAccepted =
    answer.kind === "classifier-approved" ||
    (answer.kind === "mcp-consent" && answer.decision !== "decline");
  return isAccepted ? null : `The user declined the call of ${name}; it was not run.`;
}
