/** As many lines as fit, and a note on the others. Of a first line that is too long, its beginning. */
export function fitLines(
  lines: readonly string[],
  maxLength: number,
  describeRest: (shown: number) => string,
): string {
  if (countFitting(lines, maxLength) === lines.length) return lines.join("\n");
  // The note may count the lines that it stands for, or those before it.
  const notes = [describeRest(0), describeRest(lines.length)];
  const room = maxLength - Math.max(...notes.map(({ length }) => length)) - 1;
  const shown = countFitting(lines, room);
  const kept = shown > 0 ? lines.slice(0, shown) : [cut(lines[0], 0, room)];
  return [...kept, describeRest(shown)].join("\n");
}

/** As `fitLines`, for a log, of which the end says most. */
export function fitLastLines(
  lines: readonly string[],
  maxLength: number,
  describeRest: (leftOut: number) => string,
): string {
  const latestFirst = lines.toReversed();
  if (countFitting(latestFirst, maxLength) === lines.length) return lines.join("\n");
  const room = maxLength - describeRest(lines.length).length - 1;
  const leftOut = lines.length - countFitting(latestFirst, room);
  const kept = leftOut < lines.length ? lines.slice(leftOut) : [cut(lines.at(-1), -room)];
  return [describeRest(leftOut), ...kept].join("\n");
}

const cut = (line = "", start: number, end?: number) => line.slice(start, end).toWellFormed();

function countFitting(lines: readonly string[], maxLength: number): number {
  let length = -1;
  const end = lines.findIndex((line) => (length += line.length + 1) > maxLength);
  return end < 0 ? lines.length : end;
}
