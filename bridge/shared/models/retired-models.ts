import type { ModelSelection } from "../settings-record.ts";

/** By provider: what takes the place of a model that the provider has switched off. */
const successors: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  openai: {
    "gpt-5": "gpt-5.6",
    "gpt-5-codex": "gpt-5.6",
    "gpt-5-mini": "gpt-5.4-mini",
    "gpt-5.1-codex": "gpt-5.6",
    "gpt-5.1-codex-mini": "gpt-5.4-mini",
  },
  // Phones offered these for long.
  anthropic: {
    "claude-3-7-sonnet": "claude-sonnet-5-5",
    "claude-3-5-sonnet-20241022": "claude-sonnet-5-5",
    "claude-3-5-haiku": "claude-haiku-5-5",
  },
  google: { "gemini-2.5-pro": "gemini-3.1-pro-preview" },
  vertex: { "gemini-2.5-pro": "gemini-3.1-pro-preview", "gemini-flash-latest": "gemini-3.5-flash" },
  xai: { "grok-3": "grok-4.7", "grok-4": "grok-4.7", "grok-code-fast-1": "grok-4.7" },
};

/** Stored selections outlive their models. A model that the user added stays as it is. */
export function currentModel<Selection extends ModelSelection>(model: Selection): Selection {
  const successor = successors[model.provider]?.[model.name];
  return successor && model.customModelId === undefined ? { ...model, name: successor } : model;
}
