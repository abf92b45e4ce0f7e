/*
 * Gives components the mutations that create, edit and delete custom providers through the IPC
 * client. Text input is trimmed on its way to the host, and an error from any of the three ends in
 * a toast with its message.
 */
import { useMutation } from "@tanstack/react-query";
import type { CustomProviderInput } from "#bridge/contracts/language-model.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";

/** The host refuses required fields that are empty after this. */
function trimmed({ id, name, apiBaseUrl, envVarName }: CustomProviderInput): CustomProviderInput {
  // An `envVarName` of nothing but spaces trims to an empty string, which `||` turns into
  // undefined; `??` would keep it.
  return {
    id: id.trim(),
    name: name.trim(),
    apiBaseUrl: apiBaseUrl.trim(),
    envVarName: envVarName?.trim() || undefined,
  };
}

/**
 * Each component that calls this gets its own pending state.
 */
export function useCustomProviderMutations() {
  const { createCustomProvider, editCustomProvider, deleteCustomProvider } =
    ipcClient.languageModel;
  return {
    createProvider: useProviderMutation((input: CustomProviderInput) =>
      createCustomProvider(trimmed(input)),
    ),
    editProvider: useProviderMutation((input: CustomProviderInput) =>
      editCustomProvider(trimmed(input)),
    ),
    deleteProvider: useProviderMutation((providerId: string) =>
      deleteCustomProvider({ providerId }),
    ),
  };
}

function useProviderMutation<Input>(mutationFn: (input: Input) => Promise<unknown>) {
  return useMutation({ mutationFn, onError: (error) => showError(error.message) });
}
