import type {
  LanguageModelV4,
  LanguageModelV4Middleware,
  LanguageModelV4StreamPart,
} from "@ai-sdk/provider";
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
    runCallsAfterAnyEnd,
  );
  return wrapped;
}

/** Some servers have names of their own for the end, and the library runs tools only after one it knows. */
const runCallsAfterAnyEnd: LanguageModelV4Middleware = {
  specificationVersion: "v4",
  async wrapStream({ doStream }) {
    const { stream, ...rest } = await doStream();
    let hasCalls = false;
    const nameEnd = new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
      transform(part, controller) {
        hasCalls ||= part.type === "tool-call";
        if (hasCalls && part.type === "finish" && part.finishReason.unified === "other")
          part.finishReason.unified = "tool-calls";
        controller.enqueue(part);
      },
    });
    return { ...rest, stream: stream.pipeThrough(nameEnd) };
  },
};
