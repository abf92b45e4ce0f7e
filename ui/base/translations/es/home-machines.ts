/*
 * Holds the Spanish messages for rejected queue changes, chat submissions and attachments.
 */
import type { machines as english } from "../en/home-machines.ts";
import type { Translation } from "../text-keys.ts";

/**
 * The part after the comma in `{{limit, number}}` is a format and has to stay: it writes 12000 the
 * Spanish way, as 12.000. In `tooLarge`, `{{size}}` and `{{limit}}` need their units in the value,
 * since the text adds none.
 */
export const machines: Translation<typeof english> = {
  queueChangedElsewhere: "La cola del chat ha cambiado en otra ventana",
  queueRequestRejected: "Solicitud a la cola del chat rechazada: {{reason}}",
  queueChangeRejected: "El cambio en la cola del chat fue rechazado",
  submissionRejected: "Envío al chat rechazado",
  submissionRejectedBecause: "Envío al chat rechazado: {{reason}}",
  reportFailed: "No se pudo informar del error del chat",
  cancelFailed: "No se pudo cancelar el chat",
  attachments: {
    tooMany: "Puedes adjuntar hasta {{limit}} archivos a la vez.",
    tooLarge: "{{name}} ocupa {{size}}. Cada archivo adjunto puede ocupar {{limit}} como máximo.",
    togetherTooLarge:
      "Los archivos adjuntos suman {{size}}. Juntos pueden ocupar {{limit}} como máximo.",
  },
  promptTooLong: "El prompt tiene más de {{limit, number}} caracteres.",
};
