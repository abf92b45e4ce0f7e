/*
 * Turns create, update and delete requests for MCP servers into database rows, and ends whatever
 * still works with a row's former settings. Arguments and maps arrive as values or JSON text, are
 * checked, and the maps and the client secret are encrypted before they are stored. An update
 * first works out its column changes from the input and the stored row, then drops consents and a
 * sign-in that no longer fit, writes the row, and disposes the open client.
 */
import { eq } from "drizzle-orm";
import { z } from "zod";
import {
  maskedMcpValue,
  type McpServerCreateInput,
  type McpServerUpdateInput,
} from "#bridge/contracts/mcp.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import {
  ErrorKind,
  errorMessage,
  preconditionError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { db, type McpServerRow, mcpServers, mcpToolConsents } from "#host/core/database/index.ts";
import {
  encryptSecretRecord,
  secretMapSchema,
  type SecretRecordRead,
} from "#host/core/secret-records.ts";
import { encryptSecret } from "#host/core/settings/index.ts";
import { mcpClientManager } from "./client-manager.ts";
import { cancelMcpOAuthForServer } from "./oauth/flows.ts";
import {
  deleteServerRows,
  type McpServerColumns,
  readServerSecrets,
  requireMcpServer,
} from "./server-rows.ts";

/**
 * An update that carries one of these, even with its present value, ends a sign-in under way.
 * `enabled` is tested apart, because only switching it off does so.
 */
const signInFields = [
  "transport",
  "url",
  "oauthEnabled",
  "oauthClientId",
  "oauthClientSecret",
  "oauthScope",
] as const;

/**
 * Spread last in `changedColumns`, so turning OAuth off also wins over a client ID or scope sent
 * in the same update.
 */
const withoutOAuth = {
  oauthState: null,
  oauthClientId: null,
  oauthClientSecret: null,
  oauthScope: null,
  oauthCallbackPort: null,
};

export function createMcpServer({
  args,
  envJson,
  headersJson,
  ...input
}: McpServerCreateInput): McpServerRow {
  // Empty command and URL texts are stored as null. `oauthEnabled` is stored as true only for the
  // http transport.
  const values = {
    ...input,
    command: input.command || null,
    args: parseArgs(args),
    envEncrypted: encryptMapField("envJson", envJson),
    headersEncrypted: encryptMapField("headersJson", headersJson),
    url: input.url || null,
    oauthEnabled: input.transport === "http" && input.oauthEnabled === true,
    oauthClientSecret: encryptClientSecret(input.oauthClientSecret),
  };
  return db.insert(mcpServers).values(values).returning().get();
}

export function updateMcpServer({ id, ...input }: McpServerUpdateInput): McpServerRow {
  const row = requireMcpServer(id);
  // Worked out before the first side effect: invalid JSON or an unreadable masked value throws
  // while consents, sign-in and row are still untouched.
  const changes = { ...changedColumns(input, row), updatedAt: new Date() };
  // Whoever answers there has tools of his own, whatever their names.
  if (isElsewhere(input.url, row)) {
    db.delete(mcpToolConsents).where(eq(mcpToolConsents.serverId, id)).run();
    publishInvalidations([{ family: "mcp-consents" }]);
  }
  // Must precede the write, or a sign-in begun with the former settings could store its tokens in
  // the changed row.
  if (input.enabled === false || signInFields.some((field) => input[field] !== undefined))
    cancelMcpOAuthForServer(id, "OAuth flow cancelled because its server configuration changed.");
  db.update(mcpServers).set(changes).where(eq(mcpServers.id, id)).run();
  void mcpClientManager.dispose(id);
  return requireMcpServer(id);
}

export function deleteMcpServer(id: number): void {
  cancelMcpOAuthForServer(id, "OAuth flow cancelled because its server was deleted.");
  deleteServerRows(eq(mcpServers.id, id));
  void mcpClientManager.dispose(id);
}

function changedColumns(
  input: Omit<McpServerUpdateInput, "id">,
  row: McpServerRow,
): Partial<McpServerColumns> {
  const { args, envJson, headersJson, oauthClientSecret, ...plain } = input;
  const stored = readServerSecrets(row);
  // Spreading `false` adds nothing, so a field left out of the input keeps its column. A map that
  // is sent clears the unencrypted column and fills the encrypted one.
  return {
    ...plain,
    ...(args !== undefined && { args: parseArgs(args) }),
    ...(envJson !== undefined && {
      envJson: null,
      envEncrypted: encryptMapField("envJson", envJson, stored.envJson),
    }),
    ...(headersJson !== undefined && {
      headersJson: null,
      headersEncrypted: encryptMapField("headersJson", headersJson, stored.headersJson),
    }),
    ...(oauthClientSecret !== undefined && {
      oauthClientSecret: encryptClientSecret(oauthClientSecret),
    }),
    // The tokens belong to the client that they were issued to, and to the server.
    ...((input.oauthClientId !== undefined ||
      oauthClientSecret !== undefined ||
      isElsewhere(input.url, row)) && {
      oauthState: null,
    }),
    ...(input.oauthEnabled === false && withoutOAuth),
  };
}

/**
 * Moving from path /v1 to /v2 on one host is not elsewhere; another scheme, host or port is. A
 * missing or unparsable URL has the origin undefined, so two of those count as equal.
 */
const originOf = (url: string | null) => URL.parse(url ?? "")?.origin;
const isElsewhere = (newUrl: string | undefined, { url }: McpServerRow) =>
  newUrl !== undefined && originOf(newUrl) !== originOf(url);

const encryptClientSecret = (secret?: string | null) => (secret ? encryptSecret(secret) : null);

const parseArgs = (args: unknown) =>
  parseJsonField("args", args, z.array(z.string()), "an array of strings");

/** What a window sends back masked keeps its stored value. */
function encryptMapField(field: string, value: unknown, stored?: SecretRecordRead): string | null {
  // The map sent replaces the stored one. With A=1 and B=2 stored, sending A masked and C=3 gives
  // A=1 and C=3; B is gone. A masked value under a new name finds nothing stored and throws.
  const map = parseJsonField(field, value, secretMapSchema, "an object of string values");
  const before = stored?.status === "ok" ? stored.value : null;
  const unmask = ([name, text]: [string, string]) => {
    const unmasked = text === maskedMcpValue ? before?.[name] : text;
    // As when the keyring has been locked since the window read the names.
    if (unmasked === undefined)
      throw preconditionError(`The stored value of "${name}" can't be read now. Enter it again.`);
    return [name, unmasked] as const;
  };
  return encryptSecretRecord(map && Object.fromEntries(Object.entries(map).map(unmask)));
}

/** Takes the value itself or its JSON text. */
function parseJsonField<T>(
  field: string,
  value: unknown,
  schema: z.ZodType<T>,
  expected: string,
): T | null {
  let parsed = value;
  try {
    if (typeof value === "string") parsed = JSON.parse(value);
  } catch (error) {
    // The parser quotes the text, which may hold a secret, and a failed request is logged.
    const reason = errorMessage(error).replace(/,? *(\.\.\.)?".*/s, "");
    // V8's message for the text abc, Unexpected token 'a', "abc" is not valid JSON, is cut to:
    // Unexpected token 'a'.
    throw new VelkrinStudioError(`Invalid JSON for "${field}": ${reason}`, ErrorKind.Validation);
  }
  const checked = schema.nullish().safeParse(parsed);
  if (!checked.success)
    throw new VelkrinStudioError(`"${field}" must be ${expected}.`, ErrorKind.Validation);
  // Undefined and null both pass the check and end as null, whereas an empty string has already
  // failed in `JSON.parse`.
  return checked.data ?? null;
}
