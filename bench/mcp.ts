/*
 * Times 500 calls of the echo tool through the host's own client manager and through a bare MCP
 * client. Both talk over stdio to a process started from the same script, so the difference is
 * what the host adds to a call. Both list the tools before the clock starts, which keeps
 * connecting out of the figure.
 */
import { Client } from "@modelcontextprotocol/client";
import { StdioClientTransport } from "@modelcontextprotocol/client/stdio";
import { mcpClientManager } from "#host/agent/mcp/client-manager.ts";
import { createMcpServer } from "#host/agent/mcp/edit-servers.ts";
import { everythingScript } from "#host/agent/mcp/test-support/servers.ts";
import { benchHost } from "./host.ts";
import { compare, type Figure } from "./measure.ts";

const calls = 500;

/** Calls of a tool of a local MCP server. */
export async function benchmarkMcp(): Promise<Figure[]> {
  await benchHost();
  const program = { command: process.execPath, args: [everythingScript] };
  const { id } = createMcpServer({
    name: "Everything",
    transport: "stdio",
    enabled: true,
    ...program,
  });
  const { echo } = await mcpClientManager.listTools(id);
  const bare = new Client({ name: "bench", version: "1" });
  await bare.connect(new StdioClientTransport({ ...program, stderr: "ignore" }));
  await bare.listTools();

  const input = { message: "Hello" };
  const figure = await compare(
    `${calls} calls of an MCP tool | the bare client`,
    repeated(() => echo?.execute(input, {})),
    repeated(() => bare.callTool({ name: "echo", arguments: input })),
  );
  await Promise.all([bare.close(), mcpClientManager.dispose(id)]);
  // Ours has to stay under 1.5 times the bare time: beside 200 ms, under 300.
  return [{ ...figure, aim: 1.5 }];
}

/**
 * One call ends before the next begins, so a run gives the time of 500 calls in a row, not of one.
 */
const repeated = (call: () => unknown) => async () => {
  for (let n = 0; n < calls; n++) await call();
};
