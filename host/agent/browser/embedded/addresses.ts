import { browserHomePage } from "#bridge/shared/browser-addresses.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";

/** The start page of a session, and the site of the agent's searches. */
export function homePage(): string {
  const address = serviceAddress("browserHome");
  return address ? `${address}/` : browserHomePage;
}

export function normalizeBrowserUrl(text: string): string {
  const { protocol, href } = new URL(text);
  if (protocol === "http:" || protocol === "https:") return href;
  throw new VelkrinStudioError(
    "Browser navigation only supports HTTP(S) URLs.",
    ErrorKind.Validation,
  );
}
