import type { VersionChange } from "#bridge/contracts/version.ts";
import { cn } from "#ui/kit/cn.ts";

const changeTypeLetters = {
  added: { letter: "A", color: "text-ok" },
  modified: { letter: "M", color: "text-warn" },
  deleted: { letter: "D", color: "text-danger" },
};

/** How a commit changed a file, as a narrow column. */
export function ChangeLetter({ type }: { type: VersionChange["type"] }) {
  const { letter, color } = changeTypeLetters[type];
  return (
    <span title={type} className={cn("w-3 shrink-0 font-mono text-code font-medium", color)}>
      {letter}
    </span>
  );
}
