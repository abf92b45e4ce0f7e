/*
 * Signs in to GitHub without a redirect: it requests a code, hands it to the connection flow for
 * display, and polls until GitHub grants a token or refuses. The two outcomes of polling differ in
 * type, a string for the token and an object for a refusal, while anything unexpected is thrown
 * and caught in one place. One abort signal runs through the requests and the waits, so cancelling
 * ends whichever is under way. The token is saved before the address is looked up, because that
 * lookup reads the stored token.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { z } from "zod";
import type {
  ConnectionFlowFailureReason,
  ConnectionFlowInvocationRef,
} from "#bridge/contracts/connection-flow.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import {
  connectionFlowController,
  finishConnectionFlowReturn,
} from "#host/cloud/connection-flows/flows.ts";
import { gitHubAddresses } from "#host/core/service-addresses.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { log } from "../log.ts";
import { fetchGitHub } from "./api.ts";
import { cacheGitHubUserEmail } from "./user.ts";

/** The id only names this application: the device flow has no secret. */
const defaultClientId = "Hq7wZp3Kd9Vb2MxR5nTe";
const defaultIntervalSeconds = 5;
const slowDownSeconds = 5;

const deviceCodeSchema = z.object({
  device_code: z.string(),
  user_code: z.string(),
  verification_uri: z.string(),
  interval: z.number().nullish(),
});
type DeviceCode = z.infer<typeof deviceCodeSchema>;

const oauthErrorSchema = z.object({ error: z.string(), error_description: z.string().optional() });

interface Refusal {
  reason: ConnectionFlowFailureReason;
  message: string;
}

const knownRefusals: Partial<Record<string, Refusal>> = {
  expired_token: { reason: "timeout", message: "Verification code expired. Please try again." },
  access_denied: { reason: "user_cancelled", message: "Authorization denied by user." },
};

/** Signs the user in with a code that they enter on GitHub. Every failure goes into the flow. */
export async function startGitHubDeviceFlow({
  invocationRef,
  signal,
}: {
  invocationRef: ConnectionFlowInvocationRef;
  signal: AbortSignal;
}): Promise<void> {
  log.debug(`Starting GitHub device flow ${invocationRef.operationId}`);
  const fail = ({ reason, message }: Refusal) =>
    connectionFlowController.fail("github", invocationRef, reason, message);
  // Names the step under way, so that the one catch block can say which part failed.
  let failedStep = "Failed to start GitHub connection";
  try {
    const code = await requestDeviceCode(signal);
    const prompt = { userCode: code.user_code, verificationUri: code.verification_uri };
    // False means that the flow did not accept the code, so polling must not begin.
    if (!connectionFlowController.markPrepared("github", invocationRef, prompt)) return;

    failedStep = "Network or unexpected error during polling";
    const token = await pollGitHubDeviceToken(code, signal);
    if (typeof token !== "string") {
      fail(token);
      return;
    }
    log.info("Successfully obtained GitHub Access Token.");
    // A cached address may be that of another account.
    const save = () =>
      writeSettings({ githubAccessToken: { value: token }, githubUser: undefined });
    await finishConnectionFlowReturn("github", save, { expectedInvocationRef: invocationRef });
    await cacheGitHubUserEmail();
  } catch (error) {
    // Checks the signal and not the error, since `fetchGitHub` wraps an abort in an error of its
    // own. A cancelled flow must not be reported as a network failure.
    if (signal.aborted) return;
    log.error(`${failedStep}:`, error);
    fail({ reason: "network", message: `${failedStep}: ${errorMessage(error)}` });
  }
}

async function requestDeviceCode(signal: AbortSignal): Promise<DeviceCode> {
  const response = await post("/login/device/code", { scope: "repo,user,workflow" }, signal);
  // A body that is not JSON becomes null, fits neither schema, and leaves the status text as the
  // message.
  const body: unknown = await response.json().catch(() => null);
  const code = deviceCodeSchema.safeParse(body).data;
  if (response.ok && code) return code;
  const description = oauthErrorSchema.safeParse(body).data?.error_description;
  throw new Error(`GitHub API Error: ${description ?? response.statusText}`);
}

/** Returns the token once the user has authorized the code, or why there will be none. */
export async function pollGitHubDeviceToken(
  { device_code, interval }: Pick<DeviceCode, "device_code" | "interval">,
  signal: AbortSignal,
  wait = (seconds: number) => sleep(seconds * 1000, undefined, { signal }),
): Promise<string | Refusal> {
  const grant = { device_code, grant_type: "urn:ietf:params:oauth:grant-type:device_code" };
  // A missing, null or zero interval falls back to the default, so the loop never polls without a
  // pause.
  let seconds = interval || defaultIntervalSeconds;
  for (;;) {
    // Comes before the first request too, as the user needs time to enter the code. The default
    // wait rejects once the signal aborts.
    await wait(seconds);
    const response = await post("/login/oauth/access_token", grant, signal);
    const body: unknown = await response.json();
    // A cancellation may arrive after the body has been read; the token must not be returned then.
    signal.throwIfAborted();
    const token = z.object({ access_token: z.string().min(1) }).safeParse(body).data?.access_token;
    if (token) return token;

    // Without a description the error code itself goes into the message.
    const { error, error_description = error } = oauthErrorSchema.safeParse(body).data ?? {};
    if (!error) throw new Error(`Unknown response structure: ${JSON.stringify(body)}`);
    // The longer wait stays for all later rounds: 5 becomes 10, then 15 after a second request.
    if (error === "slow_down") seconds += slowDownSeconds;
    else if (error !== "authorization_pending") {
      const message = `GitHub authorization error: ${error_description}`;
      return knownRefusals[error] ?? { reason: "token_invalid", message };
    }
  }
}

function post(path: string, fields: object, signal: AbortSignal): Promise<Response> {
  return fetchGitHub(gitHubAddresses().web + path, {
    method: "POST",
    headers: { "Content-Type": "application/json", Accept: "application/json" },
    body: JSON.stringify({ client_id: process.env.GITHUB_CLIENT_ID || defaultClientId, ...fields }),
    signal,
  });
}
