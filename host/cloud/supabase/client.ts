/*
 * Sends requests to Supabase's Management API and converts between project ids and project
 * addresses. requestSupabase looks up the organization's token and passes it to
 * requestSupabaseWithToken, which can also be called alone with a token that is not stored yet.
 * Failed answers become errors that carry the HTTP status, by which later steps tell an expired
 * sign-in (401) from a missing right (403).
 */
import { authError } from "#bridge/shared/errors.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import { signInExpired } from "../oauth-relay.ts";
import { fetchWithRateLimitRetry, statusOf } from "../rate-limit.ts";
import { serviceMessageOf } from "../service-message.ts";
import { getSupabaseAccessToken } from "./account.ts";
import { testBuildAnswer } from "./test-build.ts";

class SupabaseManagementApiError extends Error {
  override readonly name = "SupabaseManagementApiError";
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}

export interface SupabaseRequest {
  /** Completes "Failed to ...". */
  action: string;
  method?: "GET" | "POST" | "PUT" | "DELETE";
  path: string;
  /** A form, or what is sent as JSON. */
  body?: FormData | object;
}

/** A request to the Management API with an organization's token. Waits out rate limits. */
export async function requestSupabase<T>(
  organizationSlug: string | null,
  request: SupabaseRequest,
): Promise<T> {
  // Comes before the token lookup, so an end-to-end build needs no signed-in account.
  if (isEndToEndBuild()) return testBuildAnswer(request) as T;
  const token = await getSupabaseAccessToken(organizationSlug);
  return requestSupabaseWithToken<T>(token, request).catch((error: unknown) => {
    throw statusOf(error) === 401 ? signInExpired("supabase", error) : error;
  });
}

export async function requestSupabaseWithToken<T>(
  token: string,
  { action, method = "GET", path, body }: SupabaseRequest,
): Promise<T> {
  const headers = new Headers({ Authorization: `Bearer ${token}` });
  const isForm = body instanceof FormData;
  // For a form, fetch sets the content type itself, since it must name the boundary between the
  // parts.
  if (!isForm) headers.set("Content-Type", "application/json");
  const response = await fetchWithRateLimitRetry(
    "Supabase",
    (serviceAddress("supabaseApi") ?? "https://api.supabase.com") + path,
    { method, headers, body: isForm ? body : body && JSON.stringify(body) },
    `${method} ${path.split("?", 1)[0]}`,
  );
  // An answer without a body becomes an empty object, as JSON.parse would throw on an empty text.
  if (response.ok) return JSON.parse((await response.text()) || "{}") as T;
  const { status, statusText } = response;
  const explanation = await serviceMessageOf(response);
  const message = `Failed to ${action}: ${statusText} (${status})`;
  throw new SupabaseManagementApiError(
    explanation ? `${message}: ${explanation}` : message,
    status,
  );
}

/** Turns a missing right into advice; returns any other error as it is. */
export function toSupabaseAuthorizationError(error: unknown, action: string): unknown {
  if (!(error instanceof SupabaseManagementApiError) || error.status !== 403) return error;
  return authError(
    `Supabase would not authorize Morvint Studio to ${action}. Reconnect your Supabase account in Settings, or check that this organization still has access to the project. Original error: ${error.message}`,
  );
}

const projectUrlPattern = () => serviceAddress("supabaseProject") ?? "https://{ref}.supabase.co";

/** The address of the project's own API, which the app talks to. */
export const supabaseProjectUrl = (projectId: string): string =>
  projectUrlPattern().replace("{ref}", encodeURIComponent(projectId));

/** Undefined for any other address, such as a domain of the user's own. */
export function projectIdOfUrl(url: string): string | undefined {
  const [start = "", end = ""] = projectUrlPattern().split("{ref}");
  const id = url.slice(start.length).split(/[./]/, 1)[0];
  const address = start + id + end;
  return id && url.startsWith(address) && /^\/*$/.test(url.slice(address.length)) ? id : undefined;
}
