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

export const keyIsRefused = "The provider did not accept the key.";

/** What would let the user go on with the same prompt. */
export function remedyFor(error: string): "build-mode" | "other-model" | "connect" | undefined {
  if (error.includes(withoutTools)) return "build-mode";
  if (error.includes(nothingToCall) || error.includes(keyIsRefused)) return "connect";
  return [gone, withoutProvider].some((text) => error.includes(text)) ? "other-model" : undefined;
}
