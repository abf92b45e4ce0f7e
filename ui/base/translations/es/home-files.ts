/*
 * Holds the Spanish texts for files that cannot be shown inline.
 */
import type { files as english } from "../en/home-files.ts";
import type { Translation } from "../text-keys.ts";

/**
 * `{{label}}` stands in brackets here, so the sentence works whatever the gender or number of the
 * format's name.
 */
export const files: Translation<typeof english> = {
  viewers: {
    velkrinCantRenderThisFile:
      "Velkrin no puede mostrar aquí este tipo de archivo. Ábrelo con la aplicación predeterminada para verlo.",
    velkrinCantRenderThisFormat:
      "Velkrin todavía no puede mostrar aquí este formato ({{label}}). Ábrelo con la aplicación predeterminada (o conviértelo a un formato actual como .docx, .xlsx o .pptx) para previsualizarlo.",
  },
};
