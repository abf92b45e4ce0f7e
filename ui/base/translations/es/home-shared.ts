/*
 * Holds the Spanish texts for switching to agent mode and for saving a theme.
 */
import type { shared as english } from "../en/home-shared.ts";
import type { Translation } from "../text-keys.ts";

/**
 * `{{explanation}}` comes first and ends its own sentence, as in English, so the Spanish text
 * after it starts with a capital.
 */
export const shared: Translation<typeof english> = {
  switchToAgentMode: "¿Cambiar al modo agente?",
  continueWillSendThisRequest:
    "{{explanation}} Si continúas, esta solicitud se enviará en el modo agente.",
  continueInAgentMode: "Continuar en modo agente",
  themes: {
    themeName: "Nombre del tema",
    descriptionOptional: "Descripción (opcional)",
    aBriefDescriptionOfYour: "Una breve descripción de tu tema",
    saveTheme: "Guardar tema",
  },
};
