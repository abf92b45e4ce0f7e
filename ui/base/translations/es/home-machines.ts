import type { machines as english } from "../en/home-machines.ts";
import type { Translation } from "../text-keys.ts";

export const machines: Translation<typeof english> = {
  queueChangedElsewhere: "La cola del chat ha cambiado en otra ventana",
  queueRequestRejected: "Solicitud a la cola del chat rechazada: {{reason}}",
  queueChangeRejected: "El cambio en la cola del chat fue rechazado",
  submissionRejected: "Envío al chat rechazado",
  submissionRejectedBecause: "Envío al chat rechazado: {{reason}}",
  reportFailed: "No se pudo informar del error del chat",
  cancelFailed: "No se pudo cancelar el chat",
  promptTooLong: "El prompt tiene más de {{limit, number}} caracteres.",
};
