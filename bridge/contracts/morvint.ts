/*
 * Declares the requests and events for running this machine as a host that other devices may
 * drive. Each request ties a channel to Zod schemas for its input and output, so both ends share
 * one shape. Enrolment or login comes back as a host status. A pending pairing, once approved with
 * its verification code, yields a grant, which can later be listed and revoked by its id. The two
 * events reuse the request schemas, so pushed and fetched data look alike.
 */
import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";
import { okSchema } from "./common.ts";

/** This machine as a host that paired phones can reach; times are ISO 8601 texts. */
const mobileHostStatusSchema = z.object({
  /** The machine has a device identity that the control plane knows. */
  enrolled: z.boolean(),
  deviceId: z.string().nullable(),
  deviceName: z.string().nullable(),
  /** Base address of the control plane in use. */
  cloudUrl: z.string(),
  isRelayConnected: z.boolean(),
  activeGrantsCount: z.number(),
  pendingPairingsCount: z.number(),
  lastConnectedAt: z.string().nullable(),
  lastError: z.string().nullable(),
  accountEmail: z.string().nullish(),
  autoTrustAccountDevices: z.boolean().optional(),
});
/**
 * Absence is modelled in two ways here: `accountEmail` may be null or missing and
 * `autoTrustAccountDevices` may only be missing, while the other nullable fields must be present
 * even when they hold null.
 */
export type MobileHostStatus = z.infer<typeof mobileHostStatusSchema>;

/**
 * Describes either side of a pairing. A `deviceType` outside the three names fails the parse of
 * the whole request that holds it, and with it the whole list of pairings.
 */
export const mobileDeviceSchema = z.object({
  deviceId: z.string(),
  name: z.string(),
  deviceType: z.enum(["desktop", "mobile", "web"]),
});
export type MobileDevice = z.infer<typeof mobileDeviceSchema>;

/** A phone or another controller that asks to drive this machine. */
export const pairingRequestSchema = z.object({
  pairingId: z.string(),
  controllerDevice: mobileDeviceSchema,
  hostDevice: mobileDeviceSchema,
  status: z.enum(["pending", "approved", "rejected", "expired"]),
  expiresAt: z.string(),
  approvedAt: z.string().nullable(),
  createdAt: z.string(),
});
export type PairingRequest = z.infer<typeof pairingRequestSchema>;

/**
 * Refers to both devices by id alone, unlike a pairing request, which embeds them.
 * `controllerName` may be missing, so only `controllerDeviceId` is sure to identify the
 * controller. `expiresAt` may be null here, whereas a pairing request must carry one.
 */
export const deviceGrantSchema = z.object({
  grantId: z.string(),
  controllerDeviceId: z.string(),
  /** As it called itself when it was paired. */
  controllerName: z.string().optional(),
  hostDeviceId: z.string(),
  status: z.enum(["active", "revoked", "expired"]),
  expiresAt: z.string().nullable(),
  revokedAt: z.string().nullable(),
  createdAt: z.string(),
});
export type DeviceGrant = z.infer<typeof deviceGrantSchema>;

const deviceName = z.string().optional();
/** In place of the control plane's usual address. */
const cloudUrl = z.string().optional();

/**
 * Browser login takes two steps: the `sessionId` from `startBrowserLogin` is handed to
 * `checkLoginSession`, whose reply brings the host status along with `completed`. No contract here
 * names query scopes to refresh, so callers take new state from the replies or from
 * `statusChanged`.
 */
export const morvintContracts = {
  getStatus: defineContract({
    channel: "morvint:get-status",
    input: z.void(),
    output: mobileHostStatusSchema,
  }),
  enrollDevice: defineContract({
    channel: "morvint:enroll-device",
    input: z.object({ enrollmentCode: z.string().optional(), deviceName, cloudUrl }),
    output: mobileHostStatusSchema,
  }),
  listPendingPairings: defineContract({
    channel: "morvint:list-pending-pairings",
    input: z.void(),
    output: z.object({ pairings: z.array(pairingRequestSchema) }),
  }),
  approvePairing: defineContract({
    channel: "morvint:approve-pairing",
    input: z.object({ pairingId: z.string(), verificationCode: z.string().min(1) }),
    output: z.object({ grant: deviceGrantSchema }),
  }),
  listGrants: defineContract({
    channel: "morvint:list-grants",
    input: z.void(),
    output: z.object({ grants: z.array(deviceGrantSchema) }),
  }),
  revokeGrant: defineContract({
    channel: "morvint:revoke-grant",
    input: z.object({ grantId: z.string() }),
    output: okSchema,
  }),
  connectRelay: defineContract({
    channel: "morvint:connect-relay",
    input: z.void(),
    output: okSchema,
  }),
  disconnectRelay: defineContract({
    channel: "morvint:disconnect-relay",
    input: z.void(),
    output: okSchema,
  }),
  startBrowserLogin: defineContract({
    channel: "morvint:start-browser-login",
    input: z.object({ deviceName, cloudUrl }),
    /** The page to open in the user's browser; `checkLoginSession` tells when it is done. */
    output: z.object({ sessionId: z.string(), authUrl: z.string() }),
  }),
  directLogin: defineContract({
    channel: "morvint:direct-login",
    input: z.object({
      username: z.string().min(1),
      password: z.string().min(1),
      deviceName,
      cloudUrl,
    }),
    output: mobileHostStatusSchema,
  }),
  checkLoginSession: defineContract({
    channel: "morvint:check-login-session",
    input: z.object({ sessionId: z.string() }),
    output: z.object({ completed: z.boolean(), status: mobileHostStatusSchema }),
  }),
  /** Enrols without a control plane; handled in test builds only. */
  simulateBrowserLogin: defineContract({
    channel: "morvint:simulate-browser-login",
    input: z.object({ email: z.string().optional(), deviceName }),
    output: mobileHostStatusSchema,
  }),
  logout: defineContract({ channel: "morvint:logout", input: z.void(), output: okSchema }),
};

/**
 * Both payloads are complete: a pairing has the shape of an entry of `listPendingPairings`, and a
 * status that of `getStatus`, so a listener can replace what it holds without merging fields.
 */
export const morvintEvents = {
  pairingRequested: defineEvent({
    channel: "morvint:pairing-requested",
    payload: pairingRequestSchema,
  }),
  statusChanged: defineEvent({
    channel: "morvint:status-changed",
    payload: mobileHostStatusSchema,
  }),
};
