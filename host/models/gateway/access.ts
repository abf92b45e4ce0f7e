import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { normalizeApiKey } from "#bridge/shared/models/api-key.ts";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { engineBaseUrl } from "#host/core/service-addresses.ts";

/** The name of the gateway's clients, and the key of its entry in a call's provider options. */
export const ENGINE_NAME = "velkrin-studio-engine";

export const REQUEST_ID_HEADER = "X-VelkrinStudio-Request-Id";

/** Carries the request id of a call without provider options. The gateway never receives it. */
export const INTERNAL_REQUEST_ID_HEADER = "x-velkrin-studio-internal-request-id";

export interface GatewayAccess {
  apiKey: string;
  baseURL: string;
}

type Settings = Pick<UserSettings, "providerSettings">;

/** True when a gateway key is stored and this installation has a gateway. */
export function isGatewayInUse(settings: Settings): boolean {
  return Boolean(settings.providerSettings.auto?.apiKey?.value.trim() && engineBaseUrl());
}

/** Throws for a key that cannot be sent. */
export function findGatewayKey(settings: Settings): string | undefined {
  return normalizeApiKey(settings.providerSettings.auto?.apiKey?.value, "VelkrinStudio");
}

export function findGatewayAccess(settings: Settings): GatewayAccess | undefined {
  return isGatewayInUse(settings) ? requireGatewayAccess(findGatewayKey(settings)) : undefined;
}

/** For calls that only the gateway can serve. Without a key it takes the one of the environment. */
export function requireGatewayAccess(key: string | undefined): GatewayAccess {
  const baseURL = engineBaseUrl();
  if (!baseURL) {
    throw new VelkrinStudioError(
      "This installation has no model gateway. Set MORVINT_GATEWAY_URL to use one.",
      ErrorKind.Precondition,
    );
  }
  const apiKey = normalizeApiKey(key ?? process.env.VELKRIN_STUDIO_PRO_API_KEY, "VelkrinStudio");
  if (!apiKey) {
    throw new VelkrinStudioError(
      "VelkrinStudio API key is missing. Provide it in Settings or set the VELKRIN_STUDIO_PRO_API_KEY environment variable.",
      ErrorKind.Precondition,
    );
  }
  return { apiKey, baseURL };
}
