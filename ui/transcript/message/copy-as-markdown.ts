import { codeBlock } from "#bridge/shared/code-block.ts";
import { unescapeVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import type { ResponseTagName } from "#bridge/shared/response-tags/vocabulary.ts";
import { languageFromPath } from "#ui/shared/file-names.ts";
import {
  parseTagAttributes,
  readTagContent,
  selfClosingTags,
  type TagAttributes,
} from "#bridge/shared/response-tags/parser.ts";
import { parseScriptBody } from "../cards/script-card.tsx";

/** Returns the paragraphs that stand for a tag; empty ones are left out. */
type Conversion = (attributes: TagAttributes, content: string) => (string | false | undefined)[];

const file =
  (heading: string): Conversion =>
  ({ path, description }, content) => [
    `### ${heading}: ${path || "file"}`,
    description !== path && description,
    codeBlock(languageFromPath(path ?? ""), content),
  ];

const outputIcons = new Map([
  ["error", "❌"],
  ["warning", "⚠️"],
]);

const conversions = {
  think: (_, content) => ["### Thinking", content],
  "velkrin-studio-write": file("File"),
  "velkrin-studio-edit": file("Edit"),
  "velkrin-studio-rename": ({ from = "", to = "" }) => [`### Rename: ${from} → ${to}`],
  "velkrin-studio-delete": ({ path = "" }) => [`### Delete: ${path}`],
  "velkrin-studio-add-dependency": ({ packages = "" }) => [
    "### Add Dependencies",
    codeBlock("bash", packages),
  ],
  "velkrin-studio-execute-sql": ({ description }, content) => [
    "### Execute SQL",
    description,
    codeBlock("sql", content),
  ],
  "velkrin-studio-add-integration": () => ["### Add Database Integration"],
  "velkrin-studio-codebase-context": ({ files }, content) => [
    "### Codebase Context",
    files && `Files: ${files}`,
    codeBlock("", content),
  ],
  "velkrin-studio-output": ({ type = "info", message }, content) => [
    `${outputIcons.get(type) ?? "ℹ️"} **${type.toUpperCase()}**${message ? `: ${message}` : ""}`,
    content,
  ],
  "velkrin-studio-script": ({ description }, content) => {
    const body = parseScriptBody(content);
    return [
      `### ${description || "Script"}`,
      body !== null && codeBlock("js", body.script),
      codeBlock("text", body?.output ?? content),
    ];
  },
  "velkrin-studio-problem-report": ({ summary }, content) => [
    "### Problem Report",
    summary && `**Summary:** ${summary}`,
    content,
  ],
  "velkrin-studio-chat-summary": () => [],
  "velkrin-studio-command": () => [],
} satisfies Partial<Record<ResponseTagName, Conversion>>;

const namesOf = (tags: Iterable<string>) => [...tags].join("|");
/** A tag that was never closed runs to the end of the text, unless it is written as `<name ... />`. */
const convertedTag = new RegExp(
  `<(${namesOf(Object.keys(conversions))})(\\s[^>]*)?>(?:(?<=<(?:${namesOf(selfClosingTags)})\\s[^>]*/>)|(.*?)(?:</\\1>|$))`,
  "gs",
);

/** Stands beside what a tag has become. Empty lines elsewhere stay, such as those for a signature. */
const gap = "\0";

/** An answer as Markdown that reads well elsewhere. Tags without a conversion stay as they are. */
export function messageToMarkdown(text: string): string {
  const converted = text.replaceAll(
    convertedTag,
    (tag, name: keyof typeof conversions, attributes = "", content = "", at = 0) => {
      const convert: Conversion = conversions[name];
      const parsed = parseTagAttributes(attributes);
      const paragraphs = convert(parsed, readTagContent(name, content, parsed)).filter(Boolean);
      // A heading counts only at the start of a line.
      if (paragraphs.length > 0) return gap + paragraphs.join("\n\n") + gap;
      return [text[at - 1], text[at + tag.length]].includes("\n") ? gap : "";
    },
  );
  const parts = converted.split(gap).map((part) => part.trim());
  return unescapeVelkrinTags(parts.filter(Boolean).join("\n\n"));
}
