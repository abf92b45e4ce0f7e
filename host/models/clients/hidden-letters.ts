import type { LanguageModelV4Middleware } from "@ai-sdk/provider";
import { withoutHiddenLetters } from "#bridge/shared/hidden-letters.ts";
import { isRecord } from "#bridge/shared/json.ts";

/** A model reads what people can see, whether it comes from a file, a page or the description of a plugin. */
export const dropHiddenLetters: LanguageModelV4Middleware = {
  specificationVersion: "v4",
  transformParams: async ({ params }) => ({
    ...params,
    prompt: withoutHidden(params.prompt),
    tools: withoutHidden(params.tools),
  }),
};

function withoutHidden<T>(value: T): T {
  const clean = (part: unknown): unknown => {
    if (typeof part === "string") return withoutHiddenLetters(part);
    if (Array.isArray(part)) return part.map(clean);
    // The bytes of pictures stay as they are.
    if (!isRecord(part) || ArrayBuffer.isView(part) || part instanceof URL) return part;
    return Object.fromEntries(Object.entries(part).map(([key, one]) => [key, clean(one)]));
  };
  return clean(value) as T;
}
