import { formatAsTyped } from "#bridge/shared/office/formula/typed-format.ts";
import { formsOfNumber } from "#bridge/shared/office/typed-columns.ts";
import { readTypedText } from "#bridge/shared/office/typed-text.ts";
import {
  generateOfficeDocument,
  generateOfficePresentation,
  generateOfficeWorkbook,
  type OfficeKind,
  writeMergeFieldsAsTexts,
} from "../codec/index.ts";
import {
  type ColorChoice,
  replaceColorTokens,
  resolveColorScheme,
} from "../model/color-schemes.ts";
import { changeDocumentTexts, changePresentationTexts } from "../edits/change-texts.ts";
import type { ChangeParagraphs } from "../edits/replace-text.ts";
import { parseOfficeFile } from "../parsing/parse-office-file.ts";
import {
  collectBracketPlaceholders,
  openPlaceholders,
  ownPlaceholder,
  type PlaceholderValues,
  replacePlaceholders,
} from "./placeholders.ts";
import type { OfficeTemplate } from "./template.ts";

/** What is recoloured and filled; the title and the masters are not. */
export function bodyOf(template: OfficeTemplate) {
  if ("sections" in template) return { sections: template.sections };
  return "slides" in template ? { slides: template.slides } : { worksheets: template.worksheets };
}

/** A template that is ready to be filled, for one file or for many. */
export interface FillableTemplate {
  /** Each once, as it stands there. */
  placeholders: string[];
  generate(values: PlaceholderValues): Promise<Uint8Array>;
  /** What a file with these values still shows of the template, for the agent. Empty when nothing. */
  describeLeftovers(values: PlaceholderValues): string;
}

const describeOpen = (placeholders: string[]) =>
  placeholders.length > 0 ? [`Not filled in: ${placeholders.join(", ")}`] : [];

/** Those that stand in several rows of a table, such as a price, where one value would be in each. */
function placeholdersInRows(tree: unknown): string[] {
  if (typeof tree !== "object" || tree === null) return [];
  const rows = "rows" in tree && Array.isArray(tree.rows) ? tree.rows : [];
  const found = rows.flatMap(collectBracketPlaceholders);
  const repeated = found.filter((each, index) => found.indexOf(each) < index);
  return [...repeated, ...Object.values(tree).flatMap(placeholdersInRows)];
}

/** Recolours the template before it is filled, so that a value that looks like a colour stays as it is. */
export function instantiateOfficeTemplate(
  template: OfficeTemplate,
  choice: ColorChoice & { title?: string },
): FillableTemplate {
  const body = replaceColorTokens(bodyOf(template), template.colorMap, resolveColorScheme(choice));
  const title = choice.title || template.title;
  const placeholders = collectBracketPlaceholders(body);
  const inSeveralRows = placeholdersInRows(body);
  return {
    placeholders,
    generate(values) {
      const filled = replacePlaceholders(body, values);
      if (filled.sections) return generateOfficeDocument({ title, ...filled });
      if (filled.slides) return generateOfficePresentation({ ...template, title, ...filled });
      return generateOfficeWorkbook(filled);
    },
    describeLeftovers(values) {
      const open = new Set(collectBracketPlaceholders(replacePlaceholders(body, values)));
      const hasNumbers = body.worksheets?.some(({ rows }) =>
        rows.some(({ cells }) => cells.some(({ value }) => typeof value === "number")),
      );
      const repeated = new Set(inSeveralRows.filter((each) => !open.has(each)));
      const samples =
        "All its numbers are samples of the template. For real ones, write the file from `sheets`.";
      return [
        ...describeOpen(placeholders.filter((placeholder) => open.has(placeholder))),
        ...(hasNumbers ? [samples] : []),
        ...(repeated.size > 0
          ? [
              `One value stands in several rows now: ${[...repeated].join(", ")}. Correct them by "changes".`,
            ]
          : []),
      ].join("\n");
    },
  };
}

/** A file of the user as a template: only its placeholders change. */
export async function openFileTemplate(
  kind: OfficeKind,
  bytes: Uint8Array,
): Promise<FillableTemplate> {
  const found = new Set<string>();
  const collect: ChangeParagraphs = (texts) => {
    for (const [placeholder] of texts.join("\n").matchAll(ownPlaceholder)) found.add(placeholder);
    return undefined;
  };
  const { bytes: plain, formats } =
    kind === "docx" ? await writeMergeFieldsAsTexts(bytes) : { bytes, formats: new Map() };
  const changeTexts = await openForChanges(kind, plain);
  await changeTexts(collect);
  const placeholders = [...found];
  return {
    placeholders,
    generate: (values) => {
      const shown = showInFormats(values, formats);
      return changeTexts(fillFields(shown));
    },
    describeLeftovers: (values) =>
      describeOpen(openPlaceholders(placeholders, (each) => values.has(each))).join("\n"),
  };
}

/** As data holds numbers and dates. Others look as somebody wants them to. */
const rawValue = /^-?\d+(?:[.,]\d+)?$|^\d{4}-\d\d-\d\d$/;

const showInFormats = (values: PlaceholderValues, formats: ReadonlyMap<string, string>) =>
  new Map([...values].map(([key, text]) => [key, showInFormat(text, formats.get(key))] as const));

function showInFormat(text: string, format: string | undefined): string {
  const { value } = readTypedText(text, formsOfNumber(text));
  if (!format || !rawValue.test(text) || typeof value !== "number") return text;
  try {
    return formatAsTyped(format, value);
  } catch {
    return text;
  }
}

/** Parses the file once for all that is made from it. */
async function openForChanges(kind: OfficeKind, bytes: Uint8Array) {
  const isSealed = true;
  if (kind === "docx") {
    const tree = await parseOfficeFile(kind, bytes);
    return (change: ChangeParagraphs) =>
      generateOfficeDocument({ ...changeDocumentTexts(tree, change), isSealed });
  }
  if (kind === "pptx") {
    const tree = await parseOfficeFile(kind, bytes);
    return (change: ChangeParagraphs) =>
      generateOfficePresentation({ ...changePresentationTexts(tree, change), isSealed });
  }
  // Brings the calculation of formulas.
  const { openWorkbookTexts } = await import("../edits/workbook-texts.ts");
  const changeTexts = openWorkbookTexts(await parseOfficeFile(kind, bytes));
  return (change: ChangeParagraphs) => generateOfficeWorkbook({ ...changeTexts(change), isSealed });
}

/**
 * A line that held only placeholders without a value goes, as the second line of an address. In a table it
 * stays beside a cell with several lines, which may be the labels of these.
 */
function fillFields(values: PlaceholderValues): ChangeParagraphs {
  const fill = (line: string) =>
    line.replaceAll(ownPlaceholder, (placeholder) => values.get(placeholder) ?? placeholder);
  const change = (texts: readonly string[], { keepsLines }: { keepsLines: boolean }) => {
    const filled = texts.map((text) =>
      text.split("\n").flatMap((line) => {
        const newLine = fill(line);
        return keepsLines || newLine === line || newLine.trim() ? newLine : [];
      }),
    );
    if (filled.every((lines, index) => lines.join("\n") === texts[index])) return undefined;
    return filled.flatMap((lines, from) =>
      lines.length > 0 ? { text: lines.join("\n"), from } : [],
    );
  };
  const inRow = (cells: readonly string[]) =>
    cells.map((_, index): ChangeParagraphs => {
      const keepsLines = cells.some((text, other) => other !== index && text.includes("\n"));
      return (texts) => change(texts, { keepsLines });
    });
  return Object.assign((texts: readonly string[]) => change(texts, { keepsLines: false }), {
    inRow,
  });
}
