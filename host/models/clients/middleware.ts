import type {
  LanguageModelV4,
  LanguageModelV4Middleware,
  LanguageModelV4StreamPart,
} from "@ai-sdk/provider";
import { parseJson } from "#bridge/shared/json.ts";
import type { ModelClient } from "./types.ts";
import { waitForBusyProvider } from "./rate-limits.ts";
import { shrinkLargeImages } from "./shrink-images.ts";
import { readWrittenCalls } from "./written-calls.ts";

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
    runCallsAfterAnyEnd,
    readWrittenCalls,
  );
  return wrapped;
}

/**
 * The library runs tools only after an end that it knows to ask for them. Some servers have names of
 * their own for it, and whole calls are also meant where the output limit has cut what follows them.
 */
const runCallsAfterAnyEnd: LanguageModelV4Middleware = {
  specificationVersion: "v4",
  async wrapStream({ doStream }) {
    const { stream, ...rest } = await doStream();
    const endsOfCalls = new Set<string>();
    const nameEnd = new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
      transform(part, controller) {
        if (part.type === "tool-call") {
          endsOfCalls.add("other");
          if (parseJson(part.input) !== undefined) endsOfCalls.add("length");
        }
        if (part.type === "finish" && endsOfCalls.has(part.finishReason.unified))
          part.finishReason.unified = "tool-calls";
        controller.enqueue(part);
      },
    });
    return { ...rest, stream: stream.pipeThrough(nameEnd) };
  },
};
