import { stripModelMarkup } from "#bridge/shared/response-tags/strip-markup.ts";

/** What providers put around a call, as in {"id": "1", "type": "function", "function": {"name": ... */
const around = /(?:"(?:id|type)"\s*:\s*"[^"]*"\s*,\s*|"(?:function|tool_calls)"\s*:\s*\[?\s*\{\s*)*/
  .source;
const name = /"(?:name|tool|tool_name|function)"\s*:\s*"[\w-]+"/.source;
/** A schema means the tool itself, and a list the arguments of a program. */
const input =
  /"(?:arguments|parameters|args|input)"\s*:\s*(?:\{(?!\s*"(?:type"\s*:\s*"object"|properties"))|"\s*\{)/
    .source;
// Some models end with blank lines until the limit. Where two parts of a pattern could take these, a few
// thousand of them would keep the application busy for hours.
const json = String.raw`(?:\[TOOL_CALLS\]\s*)?(?:\[\s*)?\{\s*${around}${name}\s*,\s*${input}`;
const startsWithJson = new RegExp(`^\\s*${json}[^]*\\}\\s*(?:\\]\\s*)?$`);
const hasJsonLine = new RegExp(String.raw`^[^\S\n]*${json}`, "m");
const ownForm =
  /^[^\S\n]*(?:<tool_call>|<function=[\w-]+>|<function_calls>|<invoke name=|<[|｜](?:tool|python_tag)|<\|(?:start|channel)\|>.* to=\w|\[TOOL_CALLS\][\w-]+(?:\[ARGS\])?\{|Action Input: *\{|\[[a-z]+_[a-z_]+\(\w+=|```tool_(?:code|call)\b|<([a-z]+_[a-z_]+)>[^]*<\/\1>|<[\w-]+\s[^>\n]*(?:[Pp]ath|file)="[^"\n]+\.\w+")/m;
/** Only of the usual tools: any other name may be in the program that the user has asked for. */
const bareCall =
  /^[^\S\n]*(?:\w+\.)?[a-z]+_(?:files?|replace|command)\(\s*(?:\w+ ?=|\{|["'](?=[^\n]*\)\s*$))/m;

const block = /^[^\S\n]*(```|~~~)([\w-]*)[^`\n]*\n([^]*?)(?:\n[^\S\n]*\1(?=\s*(\S?))|(?![^]))/gm;
/** In which tags are the elements of a page. */
const languageOfPages = /^(?:[jt]sx?|html|vue|svelte|astro|php)$/i;

/**
 * Local models write one where their server does not know the form that they were taught, and name the
 * tags of Build mode as those of other programs.
 */
export function hasWrittenCall(answer: string): boolean {
  const markup = stripModelMarkup(answer).replaceAll("\r\n", "\n");
  const blocks = Array.from(markup.matchAll(block), ([, , , text = ""]) => text);
  const outside = markup.replace(block, (whole, fence, language: string, text, next?: string) =>
    // What follows a block explains it.
    next || languageOfPages.test(language) ? "" : whole,
  );
  return (
    ownForm.test(outside) ||
    bareCall.test(outside) ||
    hasJsonLine.test(markup.replace(block, "")) ||
    blocks.some((text) => startsWithJson.test(text))
  );
}
