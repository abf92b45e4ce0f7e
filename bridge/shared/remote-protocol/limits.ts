/** Sizes are measured with the structured byte budget; a machine may set its own for the last two. */
export const remoteProtocolLimits = {
  subscriptionsPerWindow: 256,
  dispatchesInFlight: 1024,
  settledReceipts: 1024,
  settledReceiptLifetimeMs: 60_000,
  authorizationAttempts: 3,
  addressBytes: 64 * 1024,
  dispatchBytes: 256 * 1024,
  snapshotBytes: 1024 * 1024,
} as const;
