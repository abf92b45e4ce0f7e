/*
 * Shows security findings as a table with checkboxes, excerpts and fix actions, and opens one
 * finding at a time in a dialog. The selection lives in the fixes object that the parent passes
 * in, as keys built from the content of a finding; the table itself holds only which finding the
 * dialog shows. Rows and dialog share that object, so both show the same progress of a fix.
 * Sorting affects the display alone: the findings prop and the list of keys keep the order of the
 * review.
 */
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Table } from "#ui/kit/table.tsx";
import { MarkdownText } from "#ui/shared/markdown-text.tsx";
import { SecurityLevelBadge } from "#ui/shared/security-level.tsx";
import { withMember, withoutMember } from "#ui/base/state/collections.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { truncateAtWord } from "#ui/shared/text.ts";
import { type ReviewedFinding, securityFindingKey, sortByLevel } from "./findings.ts";
import { SecurityFindingActions } from "./fix-buttons.tsx";
import type { SecurityFixes } from "./use-security-fixes.ts";

/**
 * In characters of the Markdown source. A description of exactly 150 is shown whole; one of 151 is
 * cut and gets the hint to show more.
 */
const excerptLength = 150;

/**
 * One dialog serves all rows. It holds the finding object that was clicked, not an index, so
 * another sort order or a changed list does not switch its content while it is open.
 */
export function SecurityFindingsTable({
  findings,
  fixes,
}: {
  findings: ReviewedFinding[];
  fixes: SecurityFixes;
}) {
  const { t } = useTranslator("home");
  // The finding stays while the dialog fades out.
  const [details, setDetails] = useState<{ finding: ReviewedFinding; open: boolean }>();
  // Two findings with the same title, level and description share a key and are therefore selected
  // together. This is also why the rows below use their index as React key: content keys could
  // repeat.
  const keys = findings.map(securityFindingKey);
  // One missing key is enough to make the header's checkbox select everything; only a full
  // selection is cleared by it. Either way the old set is replaced, so keys that are not in this
  // list drop out.
  const isAllSelected = keys.every((key) => fixes.selectedKeys.has(key));

  return (
    <div className="@container">
      <Table
        data-testid="security-findings-table"
        className="@max-lg:block @max-lg:[&>tbody]:block [&_td]:py-2 [&_td]:align-top [&_tr>:first-child]:pl-3 [&_tr>:last-child]:pr-3"
      >
        <thead className="@max-lg:table @max-lg:w-full">
          <tr>
            <th className="w-0">
              <Checkbox
                aria-label={t("preview.security_panel.selectAllIssues")}
                checked={isAllSelected}
                onCheckedChange={() => fixes.select(new Set(isAllSelected ? [] : keys))}
              />
            </th>
            <th className="w-0 @max-lg:hidden">{t("preview.security_panel.level")}</th>
            <th>{t("preview.security_panel.issue")}</th>
            <th className="w-0 text-right @max-lg:hidden">{t("preview.security_panel.action")}</th>
          </tr>
        </thead>
        <tbody>
          {sortByLevel(findings).map((finding, index) => (
            <FindingRow
              key={index}
              finding={finding}
              fixes={fixes}
              onOpen={() => setDetails({ finding, open: true })}
            />
          ))}
        </tbody>
      </Table>
      {details && (
        <SecurityFindingDetailsDialog
          {...details}
          fixes={fixes}
          onOpenChange={(open) => setDetails({ ...details, open })}
        />
      )}
    </div>
  );
}

/**
 * What a row and the dialog both need to draw a finding and offer its actions.
 */
interface FindingProps {
  finding: ReviewedFinding;
  fixes: SecurityFixes;
}

/**
 * The button that opens the details lies over the text as a sibling, filling the relative box
 * around it. Markdown can produce links, and a link inside a button would be invalid HTML. The
 * action sits in another cell, so a click on it does not open the dialog.
 */
function FindingRow({ finding, fixes, onOpen }: FindingProps & { onOpen(): void }) {
  const { t } = useTranslator("home");
  const { title, description } = finding;
  // Must be built as the table builds its keys, or the header's checkbox and this row would
  // disagree about what is selected.
  const key = securityFindingKey(finding);
  const isCut = description.length > excerptLength;
  return (
    // In a narrow panel the text goes below the level and the action.
    <tr className="@max-lg:flex @max-lg:flex-wrap @max-lg:border-b @max-lg:*:h-auto! @max-lg:*:border-0!">
      <td>
        <div className="flex h-slim items-center">
          <Checkbox
            aria-label={t("preview.securityReview.select", { title })}
            checked={fixes.selectedKeys.has(key)}
            onCheckedChange={(checked) =>
              fixes.select((checked ? withMember : withoutMember)(fixes.selectedKeys, key))
            }
          />
        </div>
      </td>
      <td>
        <div className="flex h-slim items-center">
          <SecurityLevelBadge level={finding.level} />
        </div>
      </td>
      {/* Without a largest width, a line of code would push the action out of the panel. */}
      <td className="w-full max-w-0 @max-lg:order-last @max-lg:max-w-full @max-lg:px-3! @max-lg:pt-0!">
        <div className="group relative pt-0.5">
          <MarkdownText text={title} className="text-ui font-medium" />
          <MarkdownText
            text={isCut ? truncateAtWord(description, excerptLength) : description}
            className="text-ui text-2"
          />
          {isCut && (
            <span className="text-small font-medium text-2 underline group-hover:text-1">
              {t("common:showMore")}
            </span>
          )}
          {/* Beside the text, since that may hold links and buttons of its own. */}
          <button
            type="button"
            aria-label={title}
            aria-haspopup="dialog"
            className="absolute inset-0 cursor-pointer rounded-1"
            onClick={onOpen}
          />
        </div>
      </td>
      <td className="ml-auto text-right">
        <SecurityFindingActions finding={finding} fixes={fixes} size="sm" />
      </td>
    </tr>
  );
}

function SecurityFindingDetailsDialog({
  finding,
  fixes,
  open,
  onOpenChange,
}: FindingProps & { open: boolean; onOpenChange(open: boolean): void }) {
  const { t } = useTranslator("home");
  // Passed to the actions as well, so starting or showing a fix closes the dialog and uncovers
  // what lies behind it.
  const close = () => onOpenChange(false);
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      size="lg"
      title={
        <span className="flex items-center gap-2">
          <span className="truncate">{finding.title}</span>
          <SecurityLevelBadge level={finding.level} />
        </span>
      }
      footer={
        <>
          <Button onClick={close}>{t("common:close")}</Button>
          <SecurityFindingActions finding={finding} fixes={fixes} size="md" onAct={close} />
        </>
      }
    >
      <MarkdownText text={finding.description} className="max-h-[60vh] overflow-y-auto" />
    </Dialog>
  );
}
