/*
 * Gives the Brazilian Portuguese texts that `home.ts` beside it puts under `shared`;
 * `{{explanation}}` opens its sentence, so the value has to read as a whole sentence itself.
 */
import type { shared as english } from "../en/home-shared.ts";
import type { Translation } from "../text-keys.ts";

export const shared: Translation<typeof english> = {
  switchToAgentMode: "Mudar para o modo agente?",
  continueWillSendThisRequest:
    "{{explanation}} Ao continuar, esta solicitação será enviada no modo agente.",
  continueInAgentMode: "Continuar no modo agente",
  themes: {
    themeName: "Nome do tema",
    descriptionOptional: "Descrição (opcional)",
    aBriefDescriptionOfYour: "Uma breve descrição do seu tema",
    saveTheme: "Salvar tema",
  },
};
