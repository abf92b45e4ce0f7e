/*
 * Gives the Brazilian Portuguese messages for refused queue changes and chat submissions, failed
 * reports and cancellations, and attachments or prompts beyond their limits.
 */
import type { machines as english } from "../en/home-machines.ts";
import type { Translation } from "../text-keys.ts";

/**
 * The limit is a number of files in tooMany, where 5 gives "até 5 arquivos", but a size with its
 * unit in tooLarge and togetherTooLarge. There "no máximo" allows a size equal to the limit.
 * "Recusado" agrees with "Pedido" and "Envio", "recusada" with "alteração". The word "number" in
 * promptTooLong names a format and stays English.
 */
export const machines: Translation<typeof english> = {
  queueChangedElsewhere: "A fila do chat foi alterada em outra janela",
  queueRequestRejected: "Pedido à fila do chat recusado: {{reason}}",
  queueChangeRejected: "A alteração na fila do chat foi recusada",
  submissionRejected: "Envio ao chat recusado",
  submissionRejectedBecause: "Envio ao chat recusado: {{reason}}",
  reportFailed: "Falha ao relatar o erro do chat",
  cancelFailed: "Falha ao cancelar o chat",
  attachments: {
    tooMany: "Você pode anexar até {{limit}} arquivos por vez.",
    tooLarge: "{{name}} tem {{size}}. Cada anexo pode ter no máximo {{limit}}.",
    togetherTooLarge: "Os anexos somam {{size}}. Juntos, podem ter no máximo {{limit}}.",
  },
  promptTooLong: "O prompt tem mais de {{limit, number}} caracteres.",
};
