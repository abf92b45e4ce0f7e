/*
 * Shows a file's change type as one coloured letter, with the translated name as its tooltip.
 */
import type { VersionChange } from "#bridge/contracts/version.ts";
import { cn } from "#ui/kit/cn.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

/**
 * The labels are phrases that `t` translates at render time. The lookup has no fallback, so a new
 * change type needs an entry here.
 */
const changeTypeLetters = {
  added: { label: phrase("home:shared.versions.added"), letter: "A", color: "text-ok" },
  modified: { label: phrase("chat:modified"), letter: "M", color: "text-warn" },
  deleted: { label: phrase("home:shared.versions.deleted"), letter: "D", color: "text-danger" },
};

/** How a commit changed a file, as a narrow column. */
export function ChangeLetter({ type }: { type: VersionChange["type"] }) {
  const { t } = useTranslator();
  const { label, letter, color } = changeTypeLetters[type];
  return (
    <span title={t(label)} className={cn("w-3 shrink-0 font-mono text-code font-medium", color)}>
      {letter}
    </span>
  );
}
