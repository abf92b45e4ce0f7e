/*
 * Holds the built-in table that leads from a fixed alias id to a provider and a model, so that a
 * feature can keep its id while the model behind it changes. Compact rows pass through `aliases`,
 * which gives each group its purpose. The rows for themes serve twice, as aliases and as the
 * options offered to the user.
 */
import { z } from "zod";

/** A name by which a feature asks for a model; the catalog decides which model that is. */
export const modelAliasSchema = z.object({
  id: z.string(),
  resolvedModel: z.object({ providerId: z.string(), apiName: z.string() }),
  displayName: z.string().optional(),
  purpose: z.enum(["theme-generation", "auto-mode", "help-bot"]).optional(),
});
export type ModelAlias = z.infer<typeof modelAliasSchema>;

export const themeGenerationOptionSchema = z.object({ id: z.string(), label: z.string() });
export type ThemeGenerationOption = z.infer<typeof themeGenerationOptionSchema>;

/**
 * Shared with the row in the table below, so that the id and its model cannot drift apart.
 */
export const HELP_BOT_ALIAS_ID = "velkrinStudio/help-bot/default";

/** What "auto" chooses among over the gateway in agent mode. */
export const AUTO_AGENT_ALIAS_IDS = [
  "velkrinStudio/auto/openai",
  "velkrinStudio/auto/anthropic",
  "velkrinStudio/auto/google",
];

/** With the user's own keys, "auto" takes the first of these whose provider has one. */
export const AUTO_ALIAS_IDS = [...AUTO_AGENT_ALIAS_IDS, "velkrinStudio/auto/openrouter"];

/**
 * Turns a row such as "velkrinStudio/auto/google", "google", "gemini-3.5-flash", "Auto Google"
 * into an alias whose `resolvedModel` is that provider and model.
 */
const aliases = (
  purpose: ModelAlias["purpose"],
  rows: [id: string, providerId: string, apiName: string, displayName: string][],
) =>
  rows.map(([id, providerId, apiName, displayName]) => ({
    id,
    resolvedModel: { providerId, apiName },
    displayName,
    purpose,
  }));

const themeAliases = aliases("theme-generation", [
  ["velkrinStudio/theme-generator/google", "google", "gemini-3.1-pro-preview", "Google"],
  ["velkrinStudio/theme-generator/anthropic", "anthropic", "claude-opus-4-6", "Anthropic"],
  ["velkrinStudio/theme-generator/openai", "openai", "gpt-5.2", "OpenAI"],
]);

/**
 * The ids for "auto" are written out again here. One that changes has to change in
 * `AUTO_ALIAS_IDS` as well, or the choice would look for an alias that this table lacks.
 */
export const BUILT_IN_ALIASES: readonly ModelAlias[] = [
  ...themeAliases,
  ...aliases("auto-mode", [
    ["velkrinStudio/auto/openai", "openai", "gpt-5.5", "Auto OpenAI"],
    ["velkrinStudio/auto/anthropic", "anthropic", "claude-opus-4-8", "Auto Anthropic"],
    ["velkrinStudio/auto/google", "google", "gemini-3.5-flash", "Auto Google"],
    [
      "velkrinStudio/auto/openrouter",
      "openrouter",
      "nvidia/nemotron-3-super-120b-a12b:free",
      "Auto OpenRouter",
    ],
  ]),
  ...aliases("help-bot", [[HELP_BOT_ALIAS_ID, "openai", "gpt-5-nano", "Help Bot"]]),
];

/**
 * An option carries the id of its alias, so a chosen option can be resolved to a model like any
 * other alias.
 */
export const BUILT_IN_THEME_OPTIONS: readonly ThemeGenerationOption[] = themeAliases.map(
  ({ id, displayName }) => ({ id, label: displayName }),
);
