/*
 * Holds the general Spanish error texts, under the same keys as the English ones.
 */
import type { errors as english } from "../en/errors.ts";
import type { Translation } from "../text-keys.ts";

/**
 * `{{error}}` is a name to fill in, not a word to translate; changed, the cause would not appear.
 */
export const errors: Translation<typeof english> = {
  unknown: "Se produjo un error desconocido",
  failedToCreate: "No se pudo crear: {{error}}",
  failedToUpdate: "No se pudo actualizar: {{error}}",
  failedToDelete: "No se pudo eliminar: {{error}}",
  failedToLoad: "No se pudo cargar: {{error}}",
  networkError: "Se produjo un error de red. Comprueba tu conexión.",
  copyError: "Copiar mensaje de error",
  errorOccurred: "Se produjo un error",
};
