import { JSONParseError, TypeValidationError } from "@ai-sdk/provider";
import { errorMessage } from "#bridge/shared/errors.ts";
import { isRecord, jsonText, parseJson } from "#bridge/shared/json.ts";
import { fieldOf, httpStatusOf } from "./error-fields.ts";

/** The provider's own sentence, wherever in its error it stands. */
export function describeModelError(thrown: unknown): string {
  // After several attempts the library only counts them.
  const error = fieldOf(thrown, "lastError") ?? thrown;
  const cause = fieldOf(error, "cause");
  const status = httpStatusOf(error);
  // The library calls this "Failed to process successful response", or passes on a single word.
  const lost = status === 200 ? cause : error;
  if (lost instanceof TypeError && (lost === cause || lost.message === "terminated"))
    return `The connection to the provider was lost (${errorMessage(lost.cause ?? lost)}).`;
  const body = fieldOf(error, "responseBody");
  const sentence =
    // A proxy may answer with a web page.
    findSentence(typeof body === "string" && !body.trimStart().startsWith("<") && body) ??
    // An event of a stream that the library does not know.
    findSentence(fieldOf(error, "value")) ??
    // The library quotes the whole of it.
    (JSONParseError.isInstance(error) || TypeValidationError.isInstance(error)
      ? "The provider's answer could not be read."
      : findSentence(error));
  if (sentence) return sentence;
  return status ? `The provider answered with status ${status}.` : jsonText(error);
}

const withoutTools =
  /(not|found that) support (tools?\b|function calling)|\b(tools?|calling)\b\W* (is|are) not supported|tool choice requires --|tools param requires --/i;

/** The model, or the server as it was started, takes no tools. Routers say it with status 404. */
export const isAboutTools = (error: unknown): boolean =>
  withoutTools.test(describeModelError(error));

/** Some providers say it with status 400, which they have for every mistake. */
export function isAboutMissingModel(error: unknown): boolean {
  const status = httpStatusOf(error);
  if (status !== 400 && status !== 404) return false;
  const sentence = describeModelError(error);
  return status === 404
    ? /model|deployment|endpoints/i.test(sentence)
    : /\bmodel\b.*(not exist|not found|is invalid)|unknown model|not a valid model/i.test(sentence);
}

/** Google says it with status 400. */
export function isAboutRefusedKey(error: unknown): boolean {
  const status = httpStatusOf(error);
  return status === 401 || (status === 400 && /\bAPI key\b/i.test(describeModelError(error)));
}

const fullContext =
  /(context|prompt) (length|window|size)|(input|prompt|request) (is )?too (long|large)|exceeds the maximum number of tokens|reduce the length of the messages/i;

/** The request is longer than the model can read. Some servers say so in a stream that has begun. */
export function isAboutFullContext(error: unknown): boolean {
  const status = httpStatusOf(error) ?? 200;
  return [200, 400, 413].includes(status) && fullContext.test(describeModelError(error));
}

/** From the inside out: a router's own message only says that another provider has failed. */
const sentenceFields = [
  "metadata",
  "raw",
  "base_resp",
  "status_msg",
  "message",
  "msg",
  "detail",
  "error",
];

function findSentence(value: unknown): string | undefined {
  if (typeof value === "string") {
    const parsed = /^\s*[[{]/.test(value) ? parseJson(value) : undefined;
    return parsed === undefined ? value.trim() || undefined : findSentence(parsed);
  }
  if (Array.isArray(value)) return findSentence(value[0]);
  if (value instanceof Error) return value.message.trim() || undefined;
  if (!isRecord(value)) return undefined;
  for (const name of sentenceFields) {
    const sentence = findSentence(value[name]);
    if (sentence) return sentence;
  }
  return undefined;
}
