// The service that signs users in, registers devices, brokers pairings and issues relay tickets.
import { z } from "zod";
import {
  deviceGrantSchema,
  mobileDeviceSchema,
  pairingRequestSchema,
} from "#bridge/contracts/morvint.ts";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { urlPath } from "#host/cloud/url-path.ts";

const timeoutMs = 30_000;

export interface ControlPlaneRequest {
  method?: "POST";
  /** What follows "/api/v1/". */
  path: string;
  token?: string;
  body?: object;
  signal?: AbortSignal;
}

export interface DeviceRegistration {
  name: string;
  deviceType: "desktop";
  signingPublicKey: string;
  encryptionPublicKey: string;
  protocolVersion: 1;
  enrollmentCode?: string;
}

/** How an operation words and classifies its failures. */
interface Failures {
  unreachable: string;
  refused: string;
  kinds: Record<number, ErrorKind>;
  otherKind?: ErrorKind;
}

/** The first of these that a refusal's body has is shown in place of the body. */
const detailKeys = ["error", "detail", "message"];

const denied = { 401: ErrorKind.Auth, 403: ErrorKind.Auth };
const deniedOrInvalid = { ...denied, 400: ErrorKind.Validation };

const userSchema = z.object({ email: z.string().nullish(), username: z.string().nullish() });
const loginSchema = z.object({
  userAccessToken: z.string().nullish(),
  token: z.string().nullish(),
  user: userSchema.nullish(),
});
const enrolmentSchema = z.object({
  device: mobileDeviceSchema.pick({ deviceId: true, name: true }),
  deviceAccessToken: z.string(),
});
export type Enrolment = z.infer<typeof enrolmentSchema>;
const completedLoginSchema = enrolmentSchema.extend({
  status: z.literal("completed"),
  user: userSchema.nullish(),
});
const pairingSchema = pairingRequestSchema.extend({
  controllerDevice: mobileDeviceSchema.extend({ encryptionPublicKey: z.string().nullish() }),
});
export type PendingPairing = z.infer<typeof pairingSchema>;

export async function fetchControlPlane(baseUrl: string, request: ControlPlaneRequest) {
  const { method, path, token, body, signal } = request;
  const response = await fetch(`${baseUrl}/api/v1/${path}`, {
    method,
    headers: {
      Accept: "application/json",
      ...(body && { "Content-Type": "application/json" }),
      ...(token && { Authorization: `Bearer ${token}` }),
    },
    body: body && JSON.stringify(body),
    signal: AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])]),
  });
  return { ok: response.ok, status: response.status, text: await response.text() };
}

export class ControlPlaneClient {
  readonly baseUrl: string;

  constructor(baseUrl: string) {
    this.baseUrl = baseUrl.replace(/\/+$/, "");
    if (!this.baseUrl) {
      const text = "No Morvint Cloud address is set. Start with MORVINT_CLOUD_URL to use one.";
      throw new VelkrinStudioError(text, ErrorKind.Precondition);
    }
  }

  async directLogin(body: { username: string; password: string }) {
    const { userAccessToken, token, user } = await this.#call(
      { method: "POST", path: "auth/login/", body },
      loginSchema,
      {
        unreachable: `Failed to reach Morvint Control Plane at ${this.baseUrl}`,
        refused: "Login failed",
        kinds: denied,
        otherKind: ErrorKind.Validation,
      },
    );
    const found = userAccessToken || token;
    if (found) return { userAccessToken: found, user };
    const text = "Invalid response from Morvint auth: token not found";
    throw new VelkrinStudioError(text, ErrorKind.External);
  }

  registerDevice(body: DeviceRegistration, userAccessToken?: string): Promise<Enrolment> {
    return this.#call(
      { method: "POST", path: "devices/", token: userAccessToken, body },
      enrolmentSchema,
      {
        unreachable: `Failed to reach Morvint Control Plane at ${this.baseUrl}`,
        refused: "Device registration failed",
        kinds: deniedOrInvalid,
      },
    );
  }

  async listPendingPairings(token: string): Promise<PendingPairing[]> {
    const { pairings } = await this.#call(
      { path: "pairings/?status=pending", token },
      z.object({ pairings: z.array(pairingSchema).nullish() }),
      {
        unreachable: "Failed to query pending pairings",
        refused: "Failed to list pairings",
        kinds: { 401: ErrorKind.Auth },
      },
    );
    return pairings ?? [];
  }

  approvePairing(token: string, pairingId: string, verificationCode: string) {
    const path = urlPath`pairings/${pairingId}/approve/`;
    return this.#call(
      { method: "POST", path, token, body: { verificationCode } },
      z.object({ grant: deviceGrantSchema }),
      {
        unreachable: "Failed to reach Morvint Control Plane to approve pairing",
        refused: "Pairing approval failed",
        kinds: deniedOrInvalid,
      },
    );
  }

  async acquireHostTicket(token: string, targetDeviceId: string) {
    const { ticket } = await this.#call(
      { method: "POST", path: "connections/tickets/", token, body: { targetDeviceId } },
      z.object({ ticket: z.object({ webSocketUrl: z.string() }) }),
      {
        unreachable: "Failed to acquire connection ticket",
        refused: "Ticket acquisition failed",
        kinds: denied,
      },
    );
    return ticket;
  }

  /** Returns nothing while the login is pending, and after any failure. */
  async checkAuthSession(sessionId: string) {
    const path = `auth/desktop-session/?session_id=${encodeURIComponent(sessionId)}`;
    const answer = await fetchControlPlane(this.baseUrl, { path }).catch(() => undefined);
    return answer?.ok ? completedLoginSchema.safeParse(parseJson(answer.text)).data : undefined;
  }

  async #call<T>(request: ControlPlaneRequest, schema: z.ZodType<T>, failures: Failures) {
    const { unreachable, refused, kinds, otherKind } = failures;
    const { ok, status, text } = await fetchControlPlane(this.baseUrl, request).catch(
      (cause: unknown) => {
        const message = `${unreachable}: ${errorMessage(cause)}`;
        throw new VelkrinStudioError(message, ErrorKind.External, { cause });
      },
    );
    const body = parseJson(text);
    if (!ok) {
      const fields = z.record(z.string(), z.unknown()).catch({}).parse(body);
      const detail = detailKeys.map((key) => fields[key]).find((one) => typeof one === "string");
      const kind = kinds[status] ?? otherKind ?? ErrorKind.External;
      throw new VelkrinStudioError(`${refused} (${status}): ${detail || text}`, kind);
    }
    const answer = schema.safeParse(body);
    if (answer.success) return answer.data;
    const message = `${refused} (${status}): the answer is not understood`;
    throw new VelkrinStudioError(message, ErrorKind.External, { cause: answer.error });
  }
}
