/*
 * Gives the Brazilian Portuguese error messages, some fixed and some ending in a reason that is
 * filled in.
 */
import type { errors as english } from "../en/errors.ts";
import type { Translation } from "../text-keys.ts";

/**
 * The reason comes after a colon and is put in as it is, in whatever language it has: "timeout" in
 * failedToLoad gives "Falha ao carregar: timeout".
 */
export const errors: Translation<typeof english> = {
  unknown: "Ocorreu um erro desconhecido",
  failedToCreate: "Falha ao criar: {{error}}",
  failedToUpdate: "Falha ao atualizar: {{error}}",
  failedToDelete: "Falha ao excluir: {{error}}",
  failedToLoad: "Falha ao carregar: {{error}}",
  networkError: "Ocorreu um erro de rede. Verifique sua conexão.",
  copyError: "Copiar mensagem de erro",
  errorOccurred: "Ocorreu um erro",
};
