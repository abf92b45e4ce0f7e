import { stripModelMarkup } from "#bridge/shared/response-tags/strip-markup.ts";

const name = /"(?:name|tool|tool_name|function)"\s*:\s*"[\w-]+"/.source;
const input = /"(?:arguments|parameters|args|input)"\s*:/.source;
const json = String.raw`\s*(?:\[TOOL_CALLS\]\s*)?\[?\s*\{\s*${name}\s*,\s*${input}[^]*\}\s*\]?\s*`;
const jsonAtEnd = new RegExp(`(?:^|\\n)${json}(?:\`\`\`\\s*)?$`);
const jsonAlone = new RegExp(`^${json}$`);
const ownForm =
  /(?:^|\n)\s*(?:<tool_call>|<function=[\w-]+>|<function_calls>|<invoke name=|<[|｜]tool|```tool_(?:code|call)\b|<([a-z]+_[a-z_]+)>[^]*<\/\1>|<[\w-]+\s[^>\n]*(?:[Pp]ath|file)="[^"\n]+\.\w+")/;

/**
 * Local models write one where their server does not know the form that they were taught, and name the
 * tags of Build mode as those of other programs.
 */
export function hasWrittenCall(answer: string): boolean {
  const markup = stripModelMarkup(answer);
  const blocks = Array.from(markup.matchAll(/```[\w-]*\n([^]*?)```/g), ([, text = ""]) => text);
  // What follows any other block explains it.
  const text = markup.replace(/```[^]*?```(?=\s*\S)/g, "");
  return (
    jsonAtEnd.test(text) || ownForm.test(text) || blocks.some((block) => jsonAlone.test(block))
  );
}
