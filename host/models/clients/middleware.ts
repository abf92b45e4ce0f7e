import type { LanguageModelV4, LanguageModelV4Middleware } from "@ai-sdk/provider";
import type { ModelClient } from "./types.ts";
import { waitForBusyProvider } from "./rate-limits.ts";
import { shrinkLargeImages } from "./shrink-images.ts";

/** The first sees a call before the others. */
export async function withMiddleware(
  model: LanguageModelV4,
  ...middleware: LanguageModelV4Middleware[]
): Promise<LanguageModelV4> {
  const { wrapLanguageModel } = await import("ai");
  return wrapLanguageModel({ model, middleware });
}

/** What the calls of every client have in common. */
export async function withCommonMiddleware(client: ModelClient): Promise<ModelClient> {
  const wrapped = { ...client };
  wrapped.model = await withMiddleware(
    client.model,
    waitForBusyProvider((until) => wrapped.onWait?.(until)),
    shrinkLargeImages(),
  );
  return wrapped;
}
