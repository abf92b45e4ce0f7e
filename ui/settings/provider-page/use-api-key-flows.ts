import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import { ErrorKind, errorMessage, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { normalizeApiKey } from "#bridge/shared/models/api-key.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useSaveProviderSetting } from "./use-save-provider-setting.ts";

/** The providers whose keys the host can check. */
const keyValidationProviders = ["google", "openrouter", "auto"] as const;

export interface ApiKeyValidationFailure {
  message: string;
  /** The provider said no, as opposed to a check that did not complete. */
  isRejected: boolean;
  /** After a save, the key that the user may keep all the same. */
  keyToKeep: string | undefined;
}

type KeyAction =
  | { type: "save"; key: string; skipValidation?: boolean }
  /** Tests what is typed, or else the saved key. */
  | { type: "test" }
  | { type: "delete" };

export type ApiKeyFlows = ReturnType<typeof useApiKeyFlows>;

/** The key field of a provider's page, and the one action on its key that runs at a time. */
export function useApiKeyFlows(providerId: string, providerName: string) {
  const { t } = useTranslator("settings");
  const saveSetting = useSaveProviderSetting(providerId);
  const [input, setInput] = useState("");
  const [failure, setFailure] = useState<ApiKeyValidationFailure | null>(null);
  const checkable = keyValidationProviders.find((id) => id === providerId);

  async function passesCheck(apiKey: string | undefined, mayKeep: boolean): Promise<boolean> {
    try {
      if (checkable)
        await ipcClient.settings.validateProviderApiKey({ provider: checkable, apiKey });
      return true;
    } catch (error) {
      setFailure({
        message: errorMessage(error) || t("providerPage.morvintStudioCouldNot", { providerName }),
        isRejected: isVelkrinStudioError(error) && error.kind === ErrorKind.Auth,
        keyToKeep: mayKeep ? apiKey : undefined,
      });
      return false;
    }
  }

  /** Returns the message of a passed test. */
  async function perform(action: KeyAction): Promise<string | null> {
    if (action.type === "delete") {
      await saveSetting({ apiKey: undefined });
      return null;
    }
    if (action.type === "test") {
      const typedKey = normalizeApiKey(input, providerName);
      return (await passesCheck(typedKey, false))
        ? t("providerPage.apiKeyLooksGood", { providerName })
        : null;
    }
    const key = normalizeApiKey(action.key, providerName);
    if (!key) throw new Error(t("ai.apiKeyEmpty"));
    if (action.skipValidation || (await passesCheck(key, true))) {
      await saveSetting({ apiKey: { value: key } });
      setInput("");
    }
    return null;
  }

  const { mutate, reset, isPending, variables, data, error } = useMutation({ mutationFn: perform });
  return {
    input,
    changeInput(text: string) {
      setInput(text);
      if (!isPending) reset();
    },
    run: mutate,
    running: isPending ? variables.type : null,
    canTest: checkable !== undefined,
    saveError: error?.message,
    testSuccessMessage: data,
    failure,
    dismissFailure: () => setFailure(null),
  };
}
