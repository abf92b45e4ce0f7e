/** What an answer says, without its reasoning and its response tags. */
export function stripModelMarkup(text: string): string {
  return (
    text
      .replace(/<think>[^]*?<\/think>/g, "")
      // Taken for an opening tag, one that closes itself would swallow the text after it.
      .replace(/<velkrin-studio-[^>]*(?<!\/)>[^]*?<\/velkrin-studio-[^>]*>/g, "")
      .replace(/<velkrin-studio-[^>]*>/g, "")
      .trim()
  );
}
