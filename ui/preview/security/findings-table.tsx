import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Table } from "#ui/kit/table.tsx";
import { MarkdownText } from "#ui/shared/markdown-text.tsx";
import { SecurityLevelBadge } from "#ui/shared/security-level.tsx";
import { withMember, withoutMember } from "#ui/shell/state/collections.ts";
import { type ReviewedFinding, securityFindingKey, sortByLevel } from "./findings.ts";
import { SecurityFindingActions } from "./fix-buttons.tsx";
import type { SecurityFixes } from "./use-security-fixes.ts";

const excerptLength = 150;

export function SecurityFindingsTable({
  findings,
  fixes,
}: {
  findings: ReviewedFinding[];
  fixes: SecurityFixes;
}) {
  // The finding stays while the dialog fades out.
  const [details, setDetails] = useState<{ finding: ReviewedFinding; open: boolean }>();
  const keys = findings.map(securityFindingKey);
  const isAllSelected = keys.every((key) => fixes.selectedKeys.has(key));

  return (
    <>
      <Table
        data-testid="security-findings-table"
        className="[&_td]:py-2 [&_td]:align-top [&_tr>:first-child]:pl-3 [&_tr>:last-child]:pr-3"
      >
        <thead>
          <tr>
            <th className="w-0">
              <Checkbox
                aria-label="Select all issues"
                checked={isAllSelected}
                onCheckedChange={() => fixes.select(new Set(isAllSelected ? [] : keys))}
              />
            </th>
            <th className="w-0">Level</th>
            <th>Issue</th>
            <th className="w-0 text-right">Action</th>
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
    </>
  );
}

interface FindingProps {
  finding: ReviewedFinding;
  fixes: SecurityFixes;
}

function FindingRow({ finding, fixes, onOpen }: FindingProps & { onOpen(): void }) {
  const { title, description } = finding;
  const key = securityFindingKey(finding);
  const isCut = description.length > excerptLength;
  return (
    <tr>
      <td>
        <div className="flex h-slim items-center">
          <Checkbox
            aria-label={`Select ${title}`}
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
      <td>
        <div
          role="button"
          tabIndex={0}
          className="group cursor-pointer rounded-1 pt-0.5"
          onClick={onOpen}
          onKeyDown={(event) => {
            if (event.key !== "Enter" && event.key !== " ") return;
            event.preventDefault();
            onOpen();
          }}
        >
          <MarkdownText text={title} className="text-ui font-medium" />
          <MarkdownText
            text={isCut ? `${description.slice(0, excerptLength)}...` : description}
            className="text-ui text-2"
          />
          {isCut && (
            <span className="text-small font-medium text-2 underline group-hover:text-1">
              Show more
            </span>
          )}
        </div>
      </td>
      <td className="text-right">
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
          <Button onClick={close}>Close</Button>
          <SecurityFindingActions finding={finding} fixes={fixes} size="md" onAct={close} />
        </>
      }
    >
      <MarkdownText text={finding.description} className="max-h-[60vh] overflow-y-auto" />
    </Dialog>
  );
}
