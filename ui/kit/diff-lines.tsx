import { cn } from "./cn.ts";
import { CodeLine, useCodeLines } from "./code-text.tsx";

export interface DiffLine {
  kind: "same" | "add" | "del";
  text: string;
}

interface DiffLinesProps {
  lines: readonly DiffLine[];
  /** Numbers of the first line before and after the change. */
  start?: { before: number; after: number };
  language?: string;
  className?: string;
}

const looks = {
  same: { sign: "", row: "", mark: "" },
  add: { sign: "+", row: "border-add-mark bg-add-wash", mark: "text-add-mark" },
  del: { sign: "-", row: "border-del-mark bg-del-wash", mark: "text-del-mark" },
};

/** The lines of one change, removed ones before added ones. */
export function DiffLines({
  lines,
  start = { before: 1, after: 1 },
  language,
  className,
}: DiffLinesProps) {
  // Each side is whole code, so it is coloured as such and not line by line.
  const rows = placeLines(lines);
  const sideText = (side: "before" | "after") =>
    rows.flatMap((row) => (row[side] === null ? [] : [row.text])).join("\n");
  const before = useCodeLines(sideText("before"), language);
  const after = useCodeLines(sideText("after"), language);

  return (
    <div className={cn("overflow-x-auto rounded-2 border py-1 font-mono text-code", className)}>
      <div className="w-max min-w-full">
        {rows.map((row, at) => {
          const look = looks[row.kind];
          const tokens = row.after === null ? before[row.before ?? 0] : after[row.after];
          return (
            <div
              key={at}
              className={cn("flex h-mark border-l-mark border-transparent pr-2.5", look.row)}
            >
              <LineNumber value={row.before} start={start.before} />
              <LineNumber value={row.after} start={start.after} />
              <span className={cn("w-box shrink-0 select-none", look.mark)}>{look.sign}</span>
              <span className="whitespace-pre">
                <CodeLine tokens={tokens ?? []} />
              </span>
            </div>
          );
        })}
      </div>
    </div>
  );
}

function LineNumber({ value, start }: { value: number | null; start: number }) {
  return (
    <span className="w-bar shrink-0 pr-2.5 text-right text-3 select-none">
      {value !== null && start + value}
    </span>
  );
}

/** Gives each line its place on the side before and the side after the change. */
function placeLines(lines: readonly DiffLine[]) {
  const next = { before: 0, after: 0 };
  return lines.map((line) => ({
    ...line,
    before: line.kind === "add" ? null : next.before++,
    after: line.kind === "del" ? null : next.after++,
  }));
}
