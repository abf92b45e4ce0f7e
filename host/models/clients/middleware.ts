import type {
  LanguageModelV4,
  LanguageModelV4Middleware,
  LanguageModelV4StreamPart as Part,
} from "@ai-sdk/provider";
import { pauseWhenBusy } from "#host/base/event-loop-share.ts";
import { CallReader } from "./call-reader.ts";
import { fitPictures } from "./fit-pictures.ts";
import { dropHiddenLetters } from "./hidden-letters.ts";
import { waitForBusyProvider } from "./rate-limits.ts";
import type { ModelClient } from "./types.ts";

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
    dropHiddenLetters,
    fitPictures(),
    mendStream,
  );
  return wrapped;
}

/**
 * Brings the parts of an answer into the form on which all that follows relies. Servers send a text in
 * pieces of a few letters, each of which costs every step up to the window: those that have come at once
 * go on as one.
 */
const mendStream: LanguageModelV4Middleware = {
  specificationVersion: "v4",
  async wrapStream({ doStream, params }) {
    const { stream, ...rest } = await doStream();
    const calls = new CallReader(new Set(params.tools?.map(({ name }) => name)));
    const reader = stream.getReader();
    let held: Part | undefined;
    let passing: NodeJS.Immediate | undefined;
    let isCancelled = false;
    const mended = new ReadableStream<Part>({
      start(controller) {
        const pass = () => {
          clearImmediate(passing);
          passing = undefined;
          if (held && !isCancelled) for (const part of calls.read(held)) controller.enqueue(part);
          held = undefined;
        };
        const readAll = async () => {
          for (let next = await reader.read(); !next.done; next = await reader.read()) {
            const joined = held && join(held, next.value);
            if (!joined) pass();
            held = joined ?? next.value;
            passing ??= setImmediate(pass);
            await pauseWhenBusy();
          }
          pass();
          controller.close();
        };
        readAll().catch((error: unknown) => {
          pass();
          controller.error(error);
        });
      },
      cancel(reason) {
        isCancelled = true;
        return reader.cancel(reason);
      },
    });
    return { ...rest, stream: mended };
  },
};

/** Undefined unless both are pieces of one text. */
function join(part: Part, next: Part): Part | undefined {
  if (!("delta" in part && "delta" in next) || part.type !== next.type) return undefined;
  const isOneText = part.id === next.id && !part.providerMetadata && !next.providerMetadata;
  return isOneText ? { ...part, delta: part.delta + next.delta } : undefined;
}
