import {
  generateOfficeDocument,
  generateOfficePresentation,
  generateOfficeWorkbook,
} from "../codec/index.ts";
import {
  type ColorChoice,
  replaceColorTokens,
  resolveColorScheme,
} from "../model/color-schemes.ts";
import { type PlaceholderValues, replacePlaceholders } from "./placeholders.ts";
import type { OfficeTemplate } from "./template.ts";

/** What is recoloured and filled; the title and the masters are not. */
export function bodyOf(template: OfficeTemplate) {
  if ("sections" in template) return { sections: template.sections };
  return "slides" in template ? { slides: template.slides } : { worksheets: template.worksheets };
}

/**
 * Recolours a template, and returns a function that fills it and generates a file. In this order,
 * a value that looks like a colour stays as it is.
 */
export function instantiateOfficeTemplate(
  template: OfficeTemplate,
  choice: ColorChoice & { title?: string },
): (values: PlaceholderValues) => Promise<Uint8Array> {
  const body = replaceColorTokens(bodyOf(template), template.colorMap, resolveColorScheme(choice));
  const title = choice.title || template.title;
  return (values) => {
    const filled = replacePlaceholders(body, values);
    if (filled.sections) return generateOfficeDocument({ title, ...filled });
    if (filled.slides) return generateOfficePresentation({ ...template, title, ...filled });
    return generateOfficeWorkbook(filled);
  };
}
