import { diffLines } from "diff";
import { commandLine } from "#bridge/shared/command-line.ts";
import { fileNameOf, languageFromPath } from "#ui/shared/file-names.ts";
import {
  asList,
  asRecord,
  asText,
  type JsonRecord,
  parseExactJson,
  prettyJsonWithLanguage,
} from "./json.ts";

const fileKeys = ["file_path", "path", "filename"];
/** What people call a thing by, the best first. Tools of other servers use the same words. */
const subjectKeys = [...fileKeys, "url", "query", "name", "title", "description"];

const isLine = (text: string) => text !== "" && !text.includes("\n");

/** A model may write a whole line as the command, which quotes would turn into the name of a program. */
function readCommand({ command, args }: JsonRecord): string {
  const words = asList(args).map((one) => (typeof one === "string" ? one : JSON.stringify(one)));
  return asText(command) && `${asText(command)} ${commandLine(words)}`.trim();
}

/** What a call works on, such as its file or its command; empty when its arguments name nothing. */
export function subjectOfCall(argumentsText: string): string {
  const input = asRecord(parseExactJson(argumentsText));
  const command = readCommand(input);
  if (command) return command;
  const { from, to } = input;
  if (asText(from) && asText(to)) return `${asText(from)} → ${asText(to)}`;
  const named = subjectKeys.map((key) => asText(input[key]));
  const others = Object.values(input).map((value) => asText(value) || asTexts(value).join(" "));
  return [...named, ...others].find(isLine) ?? "";
}

const asTexts = (value: unknown) => asList(value).filter((one) => typeof one === "string");

export interface DataBlock {
  code: string;
  language: string;
  caption?: string;
}

/**
 * The arguments or the result of a call, each part in the form in which people read it: an edit as a
 * diff, a command as a command, a long text as that text. What is left stays JSON, without the file that
 * the card shows as the `subject` of the call.
 */
export function readableBlocks(text: string, subject?: string): DataBlock[] {
  const { search, replace, ...data } = asRecord(parseExactJson(text));
  const shownKeys = fileKeys.filter((key) => data[key] === subject);
  if (typeof search === "string" && typeof replace === "string")
    return [{ code: unifiedDiff(search, replace), language: "diff" }, ...jsonOf(data, shownKeys)];

  const command = readCommand(data);
  if (command) return [{ code: command, language: "shell" }, ...jsonOf(data, ["command", "args"])];

  const path = fileKeys.map((key) => asText(data[key])).find(Boolean);
  const texts = Object.entries(data).filter(([, value]) => asText(value).includes("\n"));
  if (texts.length === 0) return [prettyJsonWithLanguage(text)];
  const textBlocks = texts.map(([key, value]) => {
    const isFile = key === "content" && path;
    return {
      code: asText(value),
      language: isFile ? languageFromPath(path) : key === "script" ? "javascript" : "text",
      caption: isFile ? fileNameOf(path) : key,
    };
  });
  return [...jsonOf(data, [...texts.map(([key]) => key), ...shownKeys]), ...textBlocks];
}

function jsonOf(data: JsonRecord, shownKeys: readonly string[]): DataBlock[] {
  const rest = Object.entries(data).filter(([key]) => !shownKeys.includes(key));
  if (rest.length === 0) return [];
  return [{ code: JSON.stringify(Object.fromEntries(rest), null, 2), language: "json" }];
}

function unifiedDiff(before: string, after: string): string {
  return diffLines(`${before}\n`, `${after}\n`)
    .flatMap(({ value, added, removed }) => {
      const sign = added ? "+" : removed ? "-" : " ";
      return value
        .replace(/\n$/, "")
        .split("\n")
        .map((line) => sign + line);
    })
    .join("\n");
}
