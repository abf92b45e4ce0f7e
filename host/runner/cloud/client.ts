/*
 * Speaks HTTP with the cloud sandbox service to create, fill, restart, inspect and delete
 * sandboxes and to follow their logs. Every request goes through send, which adds the base
 * address, the key and a time limit, and turns a failed status into CloudSandboxApiError. Replies
 * whose content matters then pass through read or readEnveloped, so a caller gets validated data
 * or an exception; the log stream is parsed as it arrives.
 */
import { posix } from "node:path";
import { z } from "zod";
import { cloudSandboxShareLinkSchema, cloudSandboxStatusSchema } from "#bridge/contracts/app.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { engineBaseUrl } from "#host/core/service-addresses.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { CloudSandboxApiError, isSandboxGone } from "./errors.ts";

/** The bytes of files by their path in the app, written with "/". */
export type SandboxFiles = ReadonlyMap<string, Uint8Array<ArrayBuffer>>;

/**
 * Trimming comes before the length check, so an id, URL or token of blanks alone is rejected.
 */
const text = z.string().trim().min(1);
const previewSchema = z.object({ previewUrl: text, previewAuthToken: text });
const createdSchema = previewSchema.extend({ sandboxId: text });
const reconciledSchema = z.object({ reconciledSandboxIds: z.array(text).default([]) });

/** A start holds the app's lock, so a service that never responds must not hold it for good. */
const requestTimeoutMs = 5 * 60_000;

export async function createCloudSandbox(app: {
  appId: number;
  appPath: string;
  installCommand: string;
  startCommand: string;
}) {
  return read(await post("/sandboxes", JSON.stringify(app)), createdSchema, "create sandbox");
}

export async function destroyCloudSandbox(sandboxId: string): Promise<void> {
  try {
    // The reply's content is not needed; cancelling the body frees the connection without reading
    // it.
    await (await send(`/sandboxes/${sandboxId}`, { method: "DELETE" })).body?.cancel();
  } catch (error) {
    // One that has expired must not keep its app from being stopped and started again.
    if (!isSandboxGone(error)) throw error;
  }
}

export async function uploadSandboxFiles({
  sandboxId,
  files,
  replaceAll = false,
  deletedFiles = [],
}: {
  sandboxId: string;
  files: SandboxFiles;
  replaceAll?: boolean;
  deletedFiles?: string[];
}) {
  const form = new FormData();
  // Sorting by path makes the field numbers independent of the map's order: b.txt and a.txt give
  // a.txt as file_0 and b.txt as file_1. The same pass appends the bytes to the form and builds
  // the manifest entry, which keeps each path tied to its field.
  const listed = [...files]
    .toSorted(([a], [b]) => a.localeCompare(b))
    .map(([path, bytes], index) => {
      const fieldName = `file_${index}`;
      const blob = new Blob([bytes], { type: "application/octet-stream" });
      form.append(fieldName, blob, posix.basename(path) || fieldName);
      return { path, fieldName };
    });
  form.append("manifest", JSON.stringify({ replaceAll, deletedFiles, files: listed }));
  const response = await post(`/sandboxes/${sandboxId}/files`, form);
  // Unlike a creation or a restart, an upload may leave out the preview URL, the token or both.
  return read(response, previewSchema.partial(), "upload sandbox files");
}

export async function restartCloudSandbox(sandboxId: string) {
  return read(await post(`/sandboxes/${sandboxId}/restart`), previewSchema, "restart sandbox");
}

export async function fetchCloudSandboxStatus(sandboxId: string) {
  const response = await send(`/sandboxes/${sandboxId}/status`);
  return readEnveloped(response, cloudSandboxStatusSchema, "cloud sandbox status");
}

export async function requestCloudSandboxShareLink(
  sandboxId: string,
  options: { expiresInSeconds?: number | undefined } = {},
) {
  // JSON.stringify drops an undefined expiresInSeconds, so the service then receives an empty
  // object.
  const response = await post(`/sandboxes/${sandboxId}/share-links`, JSON.stringify(options));
  return readEnveloped(response, cloudSandboxShareLinkSchema, "cloud sandbox share link");
}

/** Lets the service end the sandboxes that an earlier run of the host has left behind. */
export async function reconcileCloudSandboxes(): Promise<string[]> {
  // Without a service address there is nobody to ask, and without a key the request is made in a
  // test build only.
  if (!engineBaseUrl() || (!apiKey() && buildMode() !== "test")) return [];
  try {
    const response = await post("/sandboxes/reconcile");
    return (await read(response, reconciledSchema, "reconcile sandboxes")).reconciledSandboxIds;
  } catch (error) {
    if (isSandboxGone(error)) return [];
    throw error;
  }
}

/** Yields the sandbox's log lines until the service ends them or the signal fires. */
export async function* openCloudSandboxLogStream(sandboxId: string, signal: AbortSignal) {
  const headers = { Accept: "text/event-stream" };
  // The caller's signal takes the place of the default time limit, which would otherwise cut off a
  // long-lived log.
  const { body } = await send(`/sandboxes/${sandboxId}/logs`, { headers, signal });
  let incomplete = "";
  // The decoder stream holds back a character whose bytes are split between two chunks. A reply
  // without a body yields nothing.
  for await (const chunk of body?.pipeThrough(new TextDecoderStream()) ?? []) {
    const events = (incomplete + chunk).split(/\r?\n\r?\n/);
    // The last piece has no blank line after it yet and waits for the next chunk. From "data:
    // a\n\nda" the first event is handled and "da" is kept; "ta: b\n\n" then completes it. A piece
    // still incomplete when the stream ends is not yielded.
    incomplete = events.pop() ?? "";
    for (const event of events) {
      // An event can have several data lines, which are joined with line breaks. One with none,
      // such as a ": ping" comment, yields nothing.
      const lines = Array.from(event.matchAll(/^data:(.*)$/gm), ([, line = ""]) => line.trim());
      const data = lines.join("\n");
      if (data === "[DONE]") return;
      // JSON with a message string yields that string untrimmed; other data is yielded as text.
      if (lines.length > 0) yield messageSchema.safeParse(parseJson(data)).data?.message ?? data;
    }
  }
}

const messageSchema = z.object({ message: z.string() });
const failureSchema = messageSchema.extend({ code: z.string() }).partial();

/**
 * A function rather than a constant, so each request asks the settings again. A blank key counts
 * as none.
 */
const apiKey = () => readSettings().providerSettings.auto?.apiKey?.value.trim();

function post(path: string, body?: string | FormData): Promise<Response> {
  // A form gets no Content-Type here because fetch must set it together with the multipart
  // boundary.
  const headers = typeof body === "string" ? { "Content-Type": "application/json" } : undefined;
  return send(path, { method: "POST", body, headers });
}

async function send(path: string, init: RequestInit = {}): Promise<Response> {
  const base = engineBaseUrl();
  if (!base) {
    const message = "This installation has no cloud sandbox service. Choose another runtime mode.";
    throw new VelkrinStudioError(message, ErrorKind.Precondition);
  }
  const headers = new Headers(init.headers);
  const key = apiKey();
  if (key) headers.set("Authorization", `Bearer ${key}`);
  // The limit also covers reading the body, not just the wait for the headers.
  const signal = init.signal ?? AbortSignal.timeout(requestTimeoutMs);
  const response = await fetch(base + path, { ...init, headers, signal });
  if (response.ok) return response;
  // A body that doesn't fit leaves details undefined, so the status alone describes the failure.
  const details = failureSchema.safeParse(parseJson(await response.text())).data;
  throw new CloudSandboxApiError(response.status, details);
}

async function read<T>(response: Response, schema: z.ZodType<T>, what: string): Promise<T> {
  // This consumes the body, so a response can be read only once.
  const result = schema.safeParse(parseJson(await response.text()));
  if (!result.success) throw invalidResponse(what, z.prettifyError(result.error));
  return result.data;
}

async function readEnveloped<T>(response: Response, schema: z.ZodType<T>, what: string) {
  const envelope = z.object({
    success: z.boolean(),
    message: z.string(),
    responseObject: schema.optional(),
    statusCode: z.number(),
  });
  const { responseObject } = await read(response, envelope, what);
  if (responseObject === undefined) throw invalidResponse(what, "Missing responseObject");
  return responseObject;
}

const invalidResponse = (what: string, reason: string) =>
  new Error(`Invalid ${what} response from cloud sandbox API: ${reason}`);
