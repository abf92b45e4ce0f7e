/*
 * Turns a test user's email and password into a session and later asks the server whether that
 * session holds, on one of two paths chosen by `mode`. On the "neon-better-auth" path the requests
 * go to the page's own origin and the session travels with the browser's credentials. On the
 * other, `signIn` leaves the token response in localStorage, and `hasSession` reads the access
 * token back under the same key.
 */
import { parseJson } from "#bridge/shared/json.ts";
import type { RecordingAuthSetup } from "#bridge/shared/recorder/records.ts";

type SupabaseAuth = Extract<RecordingAuthSetup, { mode: "supabase-password" }>;
export type TestUser = Exclude<RecordingAuthSetup, { mode: "none" }>;

/** Signs in as the app itself would, so that its next load finds the session. */
export async function signIn(user: TestUser): Promise<void> {
  if (user.mode === "neon-better-auth") {
    await postCredentials("/api/auth/sign-in/email", user, { credentials: "include" });
    return;
  }
  // Derived before the request, so that an invalid project URL throws before the password is sent.
  const key = sessionKey(user);
  const url = supabaseUrl(user, "token?grant_type=password");
  const response = await postCredentials(url, user, { headers: { apikey: user.anonKey } });
  localStorage.setItem(key, JSON.stringify(await response.json()));
}

/** Asks the server: a stored session proves nothing, since this script stored it. */
export async function hasSession(user: TestUser): Promise<boolean> {
  if (user.mode === "neon-better-auth") {
    const body = await readJson("/api/auth/get-session", { credentials: "include" });
    return Boolean(field(body, "user") ?? field(field(body, "session"), "user"));
  }
  const accessToken = readStoredAccessToken(localStorage.getItem(sessionKey(user)) ?? "");
  // Without a stored token the answer is already no, and the server is not asked.
  if (!accessToken) return false;
  const headers = { apikey: user.anonKey, Authorization: `Bearer ${accessToken}` };
  return Boolean(field(await readJson(supabaseUrl(user, "user"), { headers }), "id"));
}

async function postCredentials(
  url: string,
  { email, password }: TestUser,
  init: { credentials?: RequestCredentials; headers?: Record<string, string> },
): Promise<Response> {
  const response = await fetch(url, {
    ...init,
    method: "POST",
    headers: { ...init.headers, "Content-Type": "application/json" },
    body: JSON.stringify({ email, password }),
  });
  if (!response.ok) throw new Error(`sign-in failed (${response.status})`);
  return response;
}

async function readJson(url: string, init: RequestInit): Promise<unknown> {
  const response = await fetch(url, init);
  // A refusal by the server becomes undefined, but a failed connection still rejects and reaches
  // the caller of `hasSession` as an error.
  return response.ok ? parseJson(await response.text()) : undefined;
}

/**
 * `Object` turns null and undefined into an empty object, so nested lookups end in undefined
 * instead of throwing.
 */
const field = (record: unknown, name: string): unknown => Reflect.get(Object(record), name);

function supabaseUrl({ projectUrl }: SupabaseAuth, path: string): string {
  return `${projectUrl.replace(/\/+$/, "")}/auth/v1/${path}`;
}

/** Where the app's Supabase client looks for its session. */
function sessionKey({ projectUrl }: SupabaseAuth): string {
  // `URL.parse` gives null for an invalid URL. A host "abc.supabase.co" yields "abc", hence the
  // key "sb-abc-auth-token".
  const ref = URL.parse(projectUrl)?.hostname.split(".")[0];
  if (!ref) throw new Error("invalid Supabase project URL");
  return `sb-${ref}-auth-token`;
}

/** The app's client may have written the session back in its "base64-" form. */
function readStoredAccessToken(stored: string): string | undefined {
  const value = parseJson(stored.startsWith("base64-") ? decodeBase64Url(stored.slice(7)) : stored);
  // The session may lie under `currentSession` or be the stored value itself.
  const token = field(field(value, "currentSession") ?? value, "access_token");
  return typeof token === "string" ? token : undefined;
}

function decodeBase64Url(text: string): string {
  try {
    const binary = atob(text.replaceAll("-", "+").replaceAll("_", "/"));
    // `atob` gives one character per byte, so the bytes are rebuilt and read as UTF-8, which keeps
    // non-ASCII text intact.
    return new TextDecoder().decode(Uint8Array.from(binary, (byte) => byte.charCodeAt(0)));
  } catch {
    return "";
  }
}
