import { browserHomePage } from "#bridge/shared/browser-addresses.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import type { PageRequest } from "#host/desktop/types.ts";
import { findServedSecret, isPreviewOf } from "../../tools/own-preview.ts";
import { isPublic } from "../../tools/public-page.ts";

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

/**
 * Whether a session may show a page, or load something of this machine: the same that `web_fetch` reads,
 * and what the user has opened himself. A page may lead anywhere, and so may a text that the agent reads.
 */
export async function mayLoad(
  { url, isDocument }: Pick<PageRequest, "url" | "isDocument">,
  /** The apps for which agents work here, and the hosts to which the user has gone. */
  { appIds, openedByUser }: { appIds: number[]; openedByUser: ReadonlySet<string> },
): Promise<boolean> {
  const page = new URL(url);
  if (!/^https?:$/.test(page.protocol)) return true;
  if (await findServedSecret(page, { isRead: isDocument })) return false;
  return (
    !isDocument ||
    page.origin === new URL(homePage()).origin ||
    openedByUser.has(page.host) ||
    appIds.some((appId) => isPreviewOf(appId, page)) ||
    (await isPublic(page))
  );
}
