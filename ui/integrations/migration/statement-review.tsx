/*
 * Lays out a plan's SQL for reading: general notices first, then the numbered-by-position
 * statements in a scrolling region, then a summary of what would be lost. Row marks come from
 * destructiveStatements, while the frame's colour and the summary follow hasDataLoss. The
 * component keeps no state and derives everything from the preview it is given.
 */
import { TriangleAlert } from "lucide-react";
import type { MigrationPreview } from "#bridge/contracts/migration.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { cn } from "#ui/kit/cn.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Every statement of a plan, with those marked that can lose data. */
export function StatementReview({ preview }: { preview: MigrationPreview }) {
  const { t } = useTranslator("home");
  // committedFirst counts statements from the start of the list, so it is also the index of the
  // first one after them. With 2 of 5, the dividing line goes above the third row. With 0 there is
  // neither a line nor a notice, and when it equals the length, no row has that index and only the
  // notice appears.
  const {
    statements,
    committedFirst,
    effects,
    hasDataLoss,
    warningReasons,
    destructiveStatements,
  } = preview;
  // These effects name the dropped object and its row count, which says more than a general reason
  // can.
  const drops = effects.filter((effect) => effect.kind === "drops");
  // Once drops are listed by name, the two general drop reasons would repeat them and are left
  // out. With no such effects they stay, so that the summary still tells of the drop.
  const otherReasons = warningReasons.filter(
    (reason) => drops.length === 0 || (reason !== "drop_table" && reason !== "drop_column"),
  );
  // Holds positions in statements, so each row can check its own index. Duplicates collapse, which
  // makes the size a count of distinct statements: indexes 1, 1 and 3 give 2.
  const destructive = new Set(destructiveStatements.map(({ index }) => index));
  // The statement region has a limited height and scrolls inside itself; its tabIndex lets it take
  // focus, so that it can be scrolled with the keyboard too.
  return (
    <div className="flex flex-col gap-3">
      <Banner variant="warn">{t("integrations.migration.preview.reviewAdvisory")}</Banner>
      {preview.outdatesPublishedApp && (
        <Banner variant="warn">{t("integrations.migration.preview.outdatesPublishedApp")}</Banner>
      )}
      {preview.activatesSignIn && (
        <Banner>{t("integrations.migration.preview.activatesSignIn")}</Banner>
      )}
      {committedFirst > 0 && (
        <Banner>
          {t("integrations.migration.preview.committedFirst", { count: committedFirst })}
        </Banner>
      )}
      <div
        role="region"
        aria-label={t("integrations.migration.preview.sqlStatementsRegionLabel")}
        tabIndex={0}
        className={cn(
          "max-h-[45vh] overflow-auto rounded-2 border bg-sunken py-1",
          hasDataLoss ? "border-danger-line" : "border-ok-line",
        )}
      >
        <ol className="font-mono text-code">
          {statements.map((sql, index) => (
            <li
              key={index}
              className={cn(
                "flex gap-2 px-2.5 py-1",
                destructive.has(index) && "bg-danger-wash",
                index > 0 && index === committedFirst && "border-t",
              )}
            >
              <span className="w-box shrink-0 pt-0.5 text-danger">
                {destructive.has(index) && (
                  <TriangleAlert
                    role="img"
                    aria-label={t("integrations.migration.preview.destructiveStatementLabel")}
                  />
                )}
              </span>
              <span className="min-w-0 wrap-anywhere whitespace-pre-wrap select-text [tab-size:2]">
                {sql}
              </span>
            </li>
          ))}
        </ol>
      </div>
      {hasDataLoss && (
        <Banner variant="danger" title={t("integrations.migration.preview.destructive.title")}>
          <ul className="my-1 list-inside list-disc">
            {drops.map(({ object, rows }) => (
              <li key={object} className="wrap-anywhere">
                {rows === 0
                  ? t("integrations.migration.preview.effects.dropsEmpty", { object })
                  : t("integrations.migration.preview.effects.drops", { object, count: rows })}
              </li>
            ))}
            {otherReasons.map((reason) => (
              <li key={reason}>
                {t(`integrations.migration.preview.destructive.reasons.${reason}`)}
              </li>
            ))}
          </ul>
          {t("integrations.migration.preview.destructive.subtitle", { count: destructive.size })}
        </Banner>
      )}
    </div>
  );
}
