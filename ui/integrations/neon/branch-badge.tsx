/*
 * Labels a branch with its type, in a colour that sets production apart from the other types.
 */
import type { NeonBranchInfo } from "#bridge/contracts/neon.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * The type indexes this directly, so each type needs an entry.
 */
const variants = {
  production: "ok",
  development: "ask",
  preview: "warn",
  snapshot: "line",
} as const;

export function BranchBadge({ type }: Pick<NeonBranchInfo, "type">) {
  const { t } = useTranslator("home");
  return <Badge variant={variants[type]}>{t(`integrations.neon.${type}`)}</Badge>;
}
