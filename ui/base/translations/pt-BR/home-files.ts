/*
 * Gives the Brazilian Portuguese texts shown when a file cannot be displayed, for a file type in
 * general or for a named format.
 */
import type { files as english } from "../en/home-files.ts";
import type { Translation } from "../text-keys.ts";

/**
 * Only the second text takes a label, set in parentheses so that its gender and number don't
 * affect the sentence around it.
 */
export const files: Translation<typeof english> = {
  viewers: {
    velkrinCantRenderThisFile:
      "O Velkrin não consegue exibir este tipo de arquivo aqui. Abra-o com o app padrão para ver.",
    velkrinCantRenderThisFormat:
      "O Velkrin ainda não consegue exibir este formato ({{label}}) aqui. Abra-o com o app padrão (ou converta para um formato atual como .docx, .xlsx ou .pptx) para ver a prévia.",
  },
};
