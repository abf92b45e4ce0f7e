import { fitLines } from "#bridge/shared/fit-lines.ts";

/** A file that is read in parts costs a request for each of them. */
export const fileLengthFactor = 3;

interface Part {
  startLine?: number;
  maxLength: number;
  /** The file is longer than `content`, which is more than fits anyway. */
  isCut: boolean;
}

/** The lines of a file, up to the last one that fits, and how to read on. */
export function fitFileLines(content: string, { startLine = 1, maxLength, isCut }: Part): string {
  const lines = content.split("\n");
  const first = Math.max(1, startLine);
  return fitLines(lines, maxLength, (shown) => {
    const next = first + shown;
    const length = `${isCut ? "more than " : ""}${lines[0]?.length}`;
    if (shown === 0)
      return `[Line ${next} is cut: it has ${length} characters. With this path, grep finds the rest.]`;
    const total = isCut ? "" : ` of ${first + lines.length - 1}`;
    return `[Lines ${first} to ${next - 1}${total}. Read on with start_line_one_indexed ${next}.]`;
  });
}
