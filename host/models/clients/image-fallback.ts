import type {
  LanguageModelV4Message,
  LanguageModelV4Middleware,
  LanguageModelV4Prompt,
} from "@ai-sdk/provider";
import { errorMessage } from "#bridge/shared/errors.ts";
import { httpStatusOf } from "./error-fields.ts";

const refusalStatuses = [400, 404, 415, 422];

const omitted = "[An image was left out here, because this model did not accept it.]";

/**
 * Repeats a refused request without its images, and sends none from then on. No catalog says which
 * models read images, and a failed test's screenshot is sent without the user choosing to.
 */
export function createImageFallback(onImagesOmitted: () => void): LanguageModelV4Middleware {
  let refusesImages = false;
  return {
    specificationVersion: "v4",
    async wrapStream({ doStream, model, params }) {
      const withoutImages = () => model.doStream({ ...params, prompt: omitImages(params.prompt) });
      if (refusesImages) return withoutImages();
      try {
        return await doStream();
      } catch (error) {
        if (!params.prompt.some(hasImage) || !mayBeAboutImages(error)) throw error;
        const result = await withoutImages();
        refusesImages = true;
        onImagesOmitted();
        return result;
      }
    },
  };
}

/** Some providers only complain of the message's form; some local ones answer with status 500. */
const mayBeAboutImages = (error: unknown) =>
  refusalStatuses.includes(httpStatusOf(error) ?? 0) || /image/i.test(errorMessage(error));

const isImage = (part: { type: string; mediaType?: string }) =>
  part.type === "file" && part.mediaType?.startsWith("image") === true;

const hasImage = (message: LanguageModelV4Message) =>
  message.role === "user" && message.content.some(isImage);

/** Into one text, since a provider without vision may refuse a list of parts as well. */
function omitImages(prompt: LanguageModelV4Prompt): LanguageModelV4Prompt {
  return prompt.map((message) => {
    if (message.role !== "user" || !hasImage(message)) return message;
    const texts = message.content.map((part) => (part.type === "text" ? part.text : omitted));
    return { ...message, content: [{ type: "text", text: texts.join("\n\n") }] };
  });
}
