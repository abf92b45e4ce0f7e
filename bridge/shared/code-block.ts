/** A code block of Markdown, which ends where the code does, also if that shows such blocks itself. */
export function codeBlock(language: string, code: string): string {
  let fence = "```";
  while (code.includes(fence)) fence += "`";
  return `${fence}${language}\n${code}\n${fence}`;
}
