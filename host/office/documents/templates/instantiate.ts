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
import {
  collectBracketPlaceholders,
  type PlaceholderValues,
  replacePlaceholders,
} from "./placeholders.ts";
import type { OfficeTemplate } from "./template.ts";

/** What is recoloured and filled; the title and the masters are not. */
export function bodyOf(template: OfficeTemplate) {
  if ("sections" in template) return { sections: template.sections };
  return "slides" in template ? { slides: template.slides } : { worksheets: template.worksheets };
}

/** What a file with these values still shows of the template, for the agent. Empty when nothing. */
export function describeLeftovers(template: OfficeTemplate, values: PlaceholderValues): string {
  const body = bodyOf(template);
  const open = new Set(collectBracketPlaceholders(replacePlaceholders(body, values)));
  const unfilled = collectBracketPlaceholders(body).filter((placeholder) => open.has(placeholder));
  const hasNumbers = body.worksheets?.some(({ rows }) =>
    rows.some(({ cells }) => cells.some(({ value }) => typeof value === "number")),
  );
  return [
    ...(unfilled.length > 0 ? [`Not filled in: ${unfilled.join(", ")}`] : []),
    ...(hasNumbers
      ? [
          "All its numbers are samples of the template. For real ones, write the file from `sheets`.",
        ]
      : []),
  ].join("\n");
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
