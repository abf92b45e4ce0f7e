/*
 * Sets up a test host that answers the settings, environment and model catalog calls from its own
 * public fields. Each answer reads its field when the call comes, so a test can replace
 * `settings`, `providers` or `models` after construction and later calls see the change.
 */
import {
  type LanguageModel,
  languageModelContracts,
  type LanguageModelProvider,
} from "#bridge/contracts/language-model.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { defaultUserSettings, type UserSettings } from "#bridge/shared/settings-record.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";

/** A host with settings and a small catalog. A new one replaces the one of the test before. */
export class TestModelHost extends TestHost {
  settings: UserSettings;
  envVars: Record<string, string> = {};
  providers: LanguageModelProvider[] = [
    { id: "openai", name: "OpenAI", type: "cloud", envVarName: "OPENAI_API_KEY" },
    {
      id: "google",
      name: "Google",
      type: "cloud",
      websiteUrl: "https://keys.example",
      servesAuto: true,
    },
    { id: "auto", name: "VelkrinStudio", type: "cloud" },
    { id: "azure", name: "Azure OpenAI", type: "cloud" },
    { id: "vertex", name: "Google Vertex AI", type: "cloud" },
    { id: "ollama", name: "Ollama", type: "local" },
  ];
  /**
   * Azure, Vertex and Ollama are providers without an entry here, so `getModels` answers an empty
   * list for them.
   */
  models: Record<string, LanguageModel[]> = {
    openai: [
      { apiName: "gpt-5.5", displayName: "GPT 5", description: "Capable", type: "cloud" },
      { id: 4, apiName: "tuned", displayName: "Tuned", type: "custom" },
    ],
    google: [{ apiName: "gemini-3", displayName: "Gemini 3", type: "cloud" }],
    auto: [{ apiName: "auto", displayName: "Auto", type: "cloud" }],
  };

  constructor(settings: Partial<UserSettings> = {}) {
    super();
    // The merge is shallow: a nested object in the argument, such as `providerSettings`, replaces
    // the default one whole.
    this.settings = { ...defaultUserSettings(""), ...settings };
    this.answer(settingsContracts.getUserSettings, () => this.settings);
    // Writes build a new object and answer with it, so a later read returns the changed settings
    // and the earlier object stays as it was.
    this.answer(settingsContracts.setUserSettings, (changes) => {
      this.settings = { ...this.settings, ...changes };
      return this.settings;
    });
    // A provider with nothing stored gets an empty object, not an error.
    this.answer(
      settingsContracts.revealProviderSetting,
      ({ providerId }) => this.settings.providerSettings[providerId] ?? {},
    );
    this.answer(miscContracts.getEnvVars, () => this.envVars);
    this.answer(languageModelContracts.getProviders, () => this.providers);
    this.answer(languageModelContracts.getModelsByProviders, () => this.models);
    this.answer(
      languageModelContracts.getModels,
      ({ providerId }) => this.models[providerId] ?? [],
    );
  }
}
