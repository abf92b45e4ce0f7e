import { z } from "zod";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { gitHubAddresses } from "#host/core/service-addresses.ts";
import { readSettings } from "#host/core/settings/index.ts";

const timeoutMs = 30_000;

export function storedGitHubToken(): string | undefined {
  return readSettings().githubAccessToken?.value || undefined;
}

export function requireGitHubToken(): string {
  const token = storedGitHubToken();
  if (!token) throw new VelkrinStudioError("Not authenticated with GitHub.", ErrorKind.Auth);
  return token;
}

/** Calls the REST API as the signed-in user. Build `path` with `urlPath`. */
export function requestGitHub(
  path: string,
  { method = "GET", body }: { method?: string; body?: object } = {},
): Promise<Response> {
  return fetchGitHub(gitHubAddresses().api + path, {
    method,
    headers: {
      Authorization: `Bearer ${requireGitHubToken()}`,
      Accept: "application/vnd.github+json",
      ...(body && { "Content-Type": "application/json" }),
    },
    body: body && JSON.stringify(body),
  });
}

/** `fetch` with a time limit, and with failures that a user can understand. */
export async function fetchGitHub(url: string, init: RequestInit): Promise<Response> {
  const timeout = AbortSignal.timeout(timeoutMs);
  const signal = init.signal ? AbortSignal.any([init.signal, timeout]) : timeout;
  try {
    return await fetch(url, { ...init, signal });
  } catch (cause) {
    const message = timeout.aborted
      ? "GitHub did not respond in time. Please try again."
      : "GitHub could not be reached. Check your connection and try again.";
    throw new VelkrinStudioError(message, ErrorKind.External, { cause });
  }
}

/** Returns the fields of the response that the schema names. */
export async function readGitHub<T>(path: string, schema: z.ZodType<T>): Promise<T> {
  const response = await requestGitHub(path);
  if (response.ok) return schema.parse(await response.json());
  throw new Error(`GitHub API error: ${(await refusalOf(response)) ?? response.statusText}`);
}

/** GitHub's own words on a failed request, if it gave any. */
export async function refusalOf(response: Response): Promise<string | undefined> {
  const body: unknown = await response.json().catch(() => null);
  return z.object({ message: z.string().min(1) }).safeParse(body).data?.message;
}

export const statusOf = (response: Response) => `${response.status} ${response.statusText}`;
