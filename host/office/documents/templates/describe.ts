// What the agent reads about the templates.
import { colorRoles, listColorSchemeNames } from "../model/color-schemes.ts";
import { bodyOf } from "./instantiate.ts";
import { collectBracketPlaceholders } from "./placeholders.ts";
import { officeTemplates } from "./registry.ts";
import type { OfficeTemplate } from "./template.ts";

/**
 * Joined once when the module loads; both texts below reuse it.
 */
const schemeNames = listColorSchemeNames().join(", ");

export function describeOfficeTemplate(id: string, template: OfficeTemplate): string {
  const { title, category, description } = template;
  // Only what bodyOf returns is searched, so the list covers as much of the template as that
  // function hands over.
  const placeholders = collectBracketPlaceholders(bodyOf(template));
  // A missing category or description contributes an empty string, which join turns into a blank
  // line.
  return [
    `Template: ${id} (${title})`,
    category ? `Category: ${category}` : "",
    description ? `Description: ${description}` : "",
    "",
    placeholders.length > 0
      ? "Placeholders (fill via the `values` map when creating):"
      : "No placeholders.",
    ...placeholders.map((placeholder) => `- ${placeholder}`),
    "",
    `Color schemes (pass as "colorScheme"): ${schemeNames}.`,
  ].join("\n");
}

export function listOfficeTemplates(): string {
  // Templates without a category fall under "General". Within a group, entries keep the order of
  // officeTemplates, because Map.groupBy adds them as it meets them.
  const byCategory = Map.groupBy(officeTemplates, ({ template }) => template.category ?? "General");
  // Only the category names are sorted: Legal, HR and General come out as General, HR, Legal. The
  // empty string after each group keeps a blank line before the next heading and before the colour
  // schemes.
  const groups = [...byCategory]
    .toSorted(([a], [b]) => a.localeCompare(b))
    .flatMap(([category, entries]) => [
      `## ${category}`,
      ...entries.map(
        ({ id, kind, template: { title, description } }) =>
          `- ${id} (${kind}): ${title}${description ? ` — ${description}` : ""}`,
      ),
      "",
    ]);
  // The agent learns the tool argument names and accepted layouts from these literal lines.
  // Nothing here derives them from the tools, so a renamed argument or layout has to be changed in
  // this text as well.
  return [
    "Available templates (grouped by category):",
    "",
    ...groups,
    `Color schemes (pass as "colorScheme" to create_document/create_spreadsheet/create_presentation): ${schemeNames}.`,
    `You can also override individual roles with "colors", e.g. { "primary": "2F5233" }. Roles: ${colorRoles.join(", ")}.`,
    "",
    "Custom Design Generation (without templates):",
    '- DOCX: pass "markdown" (full markdown text with headers, tables, lists, callouts) or "blocks" array.',
    '- PPTX: pass "slides" array with layouts: "title", "bullets", "stats", "table", "split", "quote", "section", "closing".',
    '- XLSX: pass "csv" string or "sheets" array with { headers, rows, totals: true }.',
    "",
    "Call read_office_template with a specific template name to see its placeholders.",
  ].join("\n");
}
