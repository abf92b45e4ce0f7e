export const maxDisplayedBytes = 1_000_000;
export const binaryNotShown = "<binary file not shown>";

/** What a diff shows of a file; null stands for one that was too large to read. */
export function displayableFileContent(text: string | null): string {
  if (text === null || Buffer.byteLength(text) > maxDisplayedBytes)
    return "<file too large to display>";
  return text.includes("\0") ? binaryNotShown : text;
}
