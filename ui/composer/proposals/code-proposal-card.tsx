/*
 * Shows a proposal as a strip that folds, with a title and a summary of counts above and the
 * buttons to approve or reject below. The card holds only whether it is open; `ProposalDetails`
 * fills the part that folds, and `useProposalDecision` carries out the decision and says whether
 * one can be taken now.
 */
import { Check, X } from "lucide-react";
import { type MouseEvent, useState } from "react";
import type { CodeProposal } from "#bridge/contracts/proposal.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Collapse } from "#ui/kit/collapse.tsx";
import { typeOn } from "#ui/base/main-content.ts";
import { AutoApproveSwitch } from "#ui/shared/proposals/auto-approve-switch.tsx";
import type { Translate } from "#ui/base/translations/text-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { revealHidden } from "#ui/shared/user-input/consent-preview.ts";
import { askingStrip } from "#ui/shared/user-input/asking-strip.ts";
import { useIsNoticed } from "#ui/shared/user-input/use-is-noticed.ts";
import { truncateAtWord } from "#ui/shared/text.ts";
import { ProposalDetails } from "./proposal-details.tsx";
import { useProposalDecision } from "./use-proposal.ts";

/**
 * The two IDs name the answer being decided on and go on to `useProposalDecision` together.
 */
interface CodeProposalCardProps {
  proposal: CodeProposal;
  chatId: number;
  messageId: number;
}

/**
 * In characters, and only while closed. The `truncate` class still cuts the line where the strip
 * has less room than that.
 */
const closedTitleLength = 60;

/** The changes of an answer that wait for approval. */
export function CodeProposalCard({ proposal, ...answer }: CodeProposalCardProps) {
  const { t } = useTranslator("chat");
  const title = revealHidden(proposal.title);
  // Both buttons stay disabled until this is true, however ready the proposal is.
  const isNoticed = useIsNoticed();
  // The user approves what is shown, and a description can say anything about its SQL.
  const [isOpen, setOpen] = useState(proposal.sqlQueries.length > 0);
  // `isApprovable` is false while either decision runs, so one click disables both buttons;
  // `isApproving` and `isRejecting` only tell which of them looks busy.
  const { approveProposal, rejectProposal, isApproving, isRejecting, isApprovable } =
    useProposalDecision(answer);
  /** A decision may take a while, and who uses the mouse types on meanwhile. */
  const by =
    (decide: () => void) =>
    ({ detail: clicks }: MouseEvent) => {
      // A click's `detail` counts the presses of the mouse button and is 0 when the keyboard set
      // it off. So `typeOn` runs after a mouse click, and who works by keyboard is left where they
      // are.
      decide();
      if (clicks > 0) typeOn();
    };
  return (
    <section aria-label={t("composer.proposals.proposedChanges")} className={askingStrip}>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex w-full items-start gap-2 px-3 py-2 text-left -outline-offset-2"
        onClick={() => setOpen(!isOpen)}
      >
        <Chevron open={isOpen} className="mt-0.5" />
        <span className="min-w-0 flex-1">
          <span className={cn("block font-semibold wrap-anywhere", !isOpen && "truncate")}>
            {isOpen ? title : truncateAtWord(title, closedTitleLength)}
          </span>
          <span className="block text-small text-2">
            {summarizeChanges(t, proposal) || t("noChanges")}
          </span>
        </span>
        {proposal.securityRisks.length > 0 && (
          <Badge variant="danger">{t("securityRisksFound")}</Badge>
        )}
      </button>
      <Collapse open={isOpen} className="px-3 pb-2">
        <ProposalDetails proposal={proposal} />
      </Collapse>
      <div className="flex flex-wrap items-center gap-2 px-3 pb-3">
        <Button
          size="sm"
          variant="ask"
          data-testid="approve-proposal-button"
          busy={isApproving}
          disabled={!isApprovable || !isNoticed}
          onClick={by(approveProposal)}
        >
          {!isApproving && <Check />}
          {t("approve")}
        </Button>
        <Button
          size="sm"
          data-testid="reject-proposal-button"
          busy={isRejecting}
          disabled={!isApprovable || !isNoticed}
          onClick={by(rejectProposal)}
        >
          {!isRejecting && <X />}
          {t("reject")}
        </Button>
        <span className="ml-auto text-small leading-chip text-2">
          <AutoApproveSwitch />
        </span>
      </div>
    </section>
  );
}

/** Such as "2 SQL queries | 1 package | 3 files"; empty without changes. */
function summarizeChanges(
  t: Translate<"chat">,
  { sqlQueries, filesChanged, packagesAdded }: CodeProposal,
): string {
  // An answer may change a file in several places.
  const countFiles = (isServerFunction: boolean) =>
    new Set(
      filesChanged
        .filter((file) => file.isServerFunction === isServerFunction)
        .map(({ path }) => path),
    ).size;
  // Paths are counted once for each kind: two changes to `a.ts` and one to `b.ts` make 2 files. A
  // server function counts as such and not among the files again.
  const counts = {
    sqlQueries: sqlQueries.length,
    serverFunctions: countFiles(true),
    packages: packagesAdded.length,
    files: countFiles(false),
  };
  // The list fixes the order of the parts. Counts of 2, 0, 1 and 3 lose the second and give three
  // parts. With no part left the result is an empty string, on which the card falls back to its
  // text for no changes. A new kind needs an entry in `counts` and a translation under the same
  // name.
  return (["sqlQueries", "serverFunctions", "packages", "files"] as const)
    .filter((what) => counts[what] > 0)
    .map((what) => t(`composer.proposals.counts.${what}`, { count: counts[what] }))
    .join(" | ");
}
