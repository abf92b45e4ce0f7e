/*
 * Opens a connection to one MCP server from its database row. The row's transport decides between
 * a local program and two kinds of HTTP connection, each built with its stored secrets, and the
 * client then connects under both the caller's signal and a time limit. Whoever gets the client
 * has to close it.
 */
import {
  Client,
  SSEClientTransport,
  StreamableHTTPClientTransport,
  type Transport,
} from "@modelcontextprotocol/client";
import { ErrorKind, validationError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { untilAborted, withTimeLimit } from "#host/base/time-limit.ts";
import type { McpServerRow } from "#host/core/database/index.ts";
import { applicationVersion } from "#host/core/project-files.ts";
import { readSecretRecord, requireReadableSecretRecord } from "#host/core/secret-records.ts";
import { createConnectionAuth } from "./oauth/connection-auth.ts";
import { StdioTransport } from "./stdio-transport.ts";

/** Long enough for npx to download a server. */
const connectTimeoutMs = 60_000;

/** Nothing of the connection is left when this fails or is aborted. */
export async function connectToServer(row: McpServerRow, signal: AbortSignal): Promise<Client> {
  // Outside the try block, as a row with a missing command or URL fails here, before there is a
  // transport to close.
  const transport = createTransport(row);
  const client = new Client({ name: "morvint-studio", version: applicationVersion });
  try {
    const connected = untilAborted(client.connect(transport), signal);
    await withTimeLimit(connected, connectTimeoutMs, "The server did not respond.");
    return client;
  } catch (error) {
    // Giving up the wait doesn't by itself end the attempt, so the transport is closed before the
    // error goes on to the caller.
    await transport.close();
    // For a local program its own failure tells more than the client's error, which is kept as the
    // cause.
    throw transport instanceof StdioTransport && transport.failure
      ? new VelkrinStudioError(transport.failure, ErrorKind.External, { cause: error })
      : error;
  }
}

function createTransport(row: McpServerRow): Transport {
  switch (row.transport) {
    case "stdio":
      return createStdioTransport(row);
    case "http":
      return new StreamableHTTPClientTransport(...httpArguments(row));
    case "sse":
      return new SSEClientTransport(...httpArguments(row));
    default:
      throw validationError(`Unsupported MCP transport: ${String(row.transport)}`);
  }
}

function createStdioTransport({ name, command, args, envEncrypted, envJson }: McpServerRow) {
  if (!command) throw validationError("MCP server command is required");
  const read = readSecretRecord(envEncrypted, envJson);
  const env = requireReadableSecretRecord(read, name, "environment variables");
  return new StdioTransport({ command, args: args ?? [], env });
}

function httpArguments(row: McpServerRow) {
  if (!row.url) throw validationError("http MCP requires url");
  const url = new URL(row.url);
  const read = readSecretRecord(row.headersEncrypted, row.headersJson);
  const headers = requireReadableSecretRecord(read, row.name, "headers") ?? {};
  const authProvider = row.oauthEnabled ? createConnectionAuth(row, url) : undefined;
  // As a fixed tuple this can be spread into the constructors of both HTTP transports.
  return [url, { requestInit: { headers }, authProvider }] as const;
}
