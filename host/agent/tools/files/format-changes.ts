/*
 * Turns a set of changed files into text of limited length for a tool's answer. The list of files
 * comes first and may take up to half of the limit, then diffs go into the room that is left. A
 * lone file's diff is cut by lines, while among several files a diff is either whole or only named
 * at the end.
 */
import { countOf } from "#bridge/shared/count-of.ts";
import type { ChangedFile } from "#host/git/inspection/diff.ts";
import { fitLines } from "#bridge/shared/fit-lines.ts";

/** Every file with its figures, then as many of the diffs as fit, each of them whole. */
export function formatChanges(files: ChangedFile[], maxLength: number, tool: string): string {
  if (files.length === 0) return "No changes.";
  const rest = (shown: number) =>
    `[${files.length - shown} more files. Call ${tool} with file_path for one folder.]`;
  const list = [
    `${countOf(files.length, "changed file")}:`,
    fitLines(files.map(describeFile), maxLength / 2, rest),
  ].join("\n");

  const [only] = files;
  if (files.length === 1 && only?.patch !== undefined) {
    const lines = only.patch.split("\n");
    const note = (shown: number) =>
      `[${lines.length - shown} more lines of this diff. Read the file for the rest.]`;
    return `${list}\n\n${fitLines(lines, maxLength - list.length - 2, note)}`;
  }

  const parts = [list];
  const tooLong: string[] = [];
  // Holds back 300 characters for the closing list of paths left out. The 2 added per diff is the
  // blank line that joins it. A diff that is too long does not end the loop: with a room of 9500,
  // diffs of 6000, 5000 and 3000 characters give the first and the third.
  let room = maxLength - list.length - 300;
  for (const { path, patch } of files) {
    if (patch === undefined) continue;
    if (patch.length + 2 > room) tooLong.push(path);
    else {
      parts.push(patch);
      room -= patch.length + 2;
    }
  }
  const note = (shown: number) => `and ${tooLong.length - shown} more`;
  if (tooLong.length > 0)
    parts.push(
      `[Not shown here, call ${tool} with file_path for one of them:]\n${fitLines(tooLong, 240, note)}`,
    );
  return parts.join("\n\n");
}

function describeFile({ status, path, from, lines, patch }: ChangedFile): string {
  const figures = lines ? `+${lines.added} -${lines.removed}` : "binary";
  const name = from ? `${from} -> ${path}` : path;
  // A binary file has no line figures, so the remark about missing text is only for a file whose
  // lines were counted but whose patch was left out.
  return `${status} ${name} ${figures}${patch === undefined && lines ? " (text not shown)" : ""}`;
}
