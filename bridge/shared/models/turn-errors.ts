// A failed turn is reported as a text. By these the chat knows what to offer after it.

const withoutTools = "cannot use tools, which this mode needs.";
const nothingToCall = "No API keys available for any model";
const gone = "is not, or no longer, among the models of this provider.";
const withoutProvider = "Configuration not found for provider:";

export const needsBuildMode = (model: string) =>
  `${model} ${withoutTools} In Build mode it works without them.`;

export const modelIsGone = (model: string) => `${model} ${gone}`;

export const providerIsGone = (providerId: string) => `${withoutProvider} ${providerId}`;

export const autoFindsNoModel = `${nothingToCall} supported by the 'auto' provider.`;

const notApproved = "Error processing actions for message";
const notApplied = "Sorry, there was an error applying the AI's changes:";

export const approvalFailed = (messageId: number, reason: string) =>
  `${notApproved} ${messageId}: ${reason}`;

export const answerNotApplied = (reason: string) => `${notApplied} ${reason}`;

export const keyIsRefused = "The provider did not accept the key.";

/** In the words of the providers, and of the system. */
const usedUp = /quota|billing|credits?\b|insufficient (funds|balance)|rate limit/i;
const unreachable =
  /connection .*(lost|refused)|(cannot|could not) connect|fetch failed|network|socket|overloaded|bad gateway|gateway time-?out|service unavailable|internal server error|\bE(CONN\w+|NOTFOUND|TIMEDOUT|AI_AGAIN)\b|status 5\d\d/i;

/** OpenRouter's limit for all of its free models together. */
export const isFreeQuotaUsedUp = (error: string) => error.includes("free-models-per-day");

/** What would let the user go on with the same prompt, or with its answer. */
export function remedyFor(
  error: string,
): "approve" | "build-mode" | "other-model" | "connect" | "retry" | undefined {
  if ([notApproved, notApplied].some((text) => error.startsWith(text))) return "approve";
  if (error.includes(withoutTools)) return "build-mode";
  if (error.includes(nothingToCall) || error.includes(keyIsRefused)) return "connect";
  if ([gone, withoutProvider].some((text) => error.includes(text))) return "other-model";
  if (usedUp.test(error)) return "other-model";
  return unreachable.test(error) ? "retry" : undefined;
}
