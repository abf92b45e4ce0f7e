/*
 * Parses the content of a message tag as a test proposal and shows it as a card that can be edited
 * until it is approved or closed; content that doesn't parse gets a short explanation instead.
 * What is shown is derived from three sources: the tag's attributes, the parsed payload, and the
 * edits and requests held by useProposalDecision. A few flags computed from them then pick the
 * texts and buttons. Edits go from the list to the hook and come back as new items, and approval
 * sends the very items on display.
 */
import { FlaskConical } from "lucide-react";
import { type ReactNode, useMemo } from "react";
import {
  type AssertionProposalPayload,
  countAssertionItems,
  isAssertionItem,
  parseAssertionPayload,
} from "#bridge/shared/recorder/records.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Status } from "#ui/kit/status.tsx";
import { fileNameOf } from "#ui/shared/file-names.ts";
import type { TagAttributes } from "#bridge/shared/response-tags/parser.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useOpenSpec } from "../use-open-spec.ts";
import { ProposalList } from "./proposal-list.tsx";
import { useProposalDecision } from "./use-decision.ts";

interface TestAssertionsCardProps {
  properties: TagAttributes;
  content: string;
  /**
   * Just "pending" is told apart, and it matters only while the content can't be parsed: the
   * proposal may still be arriving, so the card says that it is being prepared.
   */
  state: string;
}

/** A recorded test with the checks that the model proposes, for the user to edit and approve. */
export function TestAssertionsCard({ properties, content, state }: TestAssertionsCardProps) {
  const { t } = useTranslator("home");
  // Parses again when the content changes, not on each render, so the payload keeps its identity
  // in between.
  const payload = useMemo(() => parseAssertionPayload(content), [content]);
  if (payload) return <Proposal properties={properties} payload={payload} />;
  // Without a payload the attribute is the one place left that can name the test file.
  const specPath = properties["spec-path"];
  return (
    <Card>
      {state === "pending" ? (
        <Head title={t("tests.assertions.preparingTestProposal")}>
          {t("tests.assertions.namingTestDescribingRecorded")}
        </Head>
      ) : (
        <Head title={t("tests.assertions.testAssertions")}>
          {specPath
            ? t("tests.assertions.unreadableProposalFor", { specPath })
            : t("tests.assertions.unreadableProposal")}
        </Head>
      )}
    </Card>
  );
}

/**
 * The children are put inside a paragraph, so callers pass text or inline elements.
 */
function Head(props: { title: string; status?: ReactNode; children: ReactNode }) {
  return (
    <div className="flex items-center gap-2 p-2">
      <FlaskConical className="w-4 shrink-0 text-2" />
      <div className="min-w-0 flex-1">
        <h3 className="font-medium">{props.title}</h3>
        <p className="text-small text-2">{props.children}</p>
      </div>
      <span className="flex shrink-0 pr-1 text-small text-3">{props.status}</span>
    </div>
  );
}

function Proposal({
  properties,
  payload,
}: Pick<TestAssertionsCardProps, "properties"> & { payload: AssertionProposalPayload }) {
  const { t } = useTranslator("home");
  // Attributes may be absent. A card without a proposal id can still be read, but its approve
  // button stays disabled.
  const { "proposal-id": proposalId = "", "request-id": requestId = "", status } = properties;
  const { edited, edit, approve, close, isWaiting } = useProposalDecision(proposalId, requestId);
  const openSpec = useOpenSpec();

  // The stored status comes back with the message; until then the request's outcome stands for it.
  const isApproved = status === "approved" || approve.isSuccess;
  const isClosed = status === "discarded" || close.isSuccess;
  // Freezes the list during either request, so the items can't drift from those that were sent.
  const isBusy = approve.isPending || close.isPending;
  const isOpen = !isApproved && !isClosed;
  // The hook drops the edits once the host has accepted them, which can be before the rewritten
  // message arrives. Until then the items last sent stand in: if the user cut two checks to one,
  // the list stays at one instead of jumping back to two. With the stored status "approved", the
  // payload is what counts.
  const decided = status === "approved" ? undefined : (edited ?? approve.variables);
  const items = decided ?? payload.items;
  // Counts checks and leaves the steps out.
  const checks = t("tests.assertions.checkCount", { count: countAssertionItems(items) });
  // An empty path in the reply counts as no path, so the payload's is used then, which may itself
  // be null.
  const specPath = approve.data?.specPath || payload.specPath;
  // Spaces alone count as blank. One such check is enough to disable approval.
  const hasBlankCheck = items.some((item) => isAssertionItem(item) && !item.text.trim());

  // A running request comes first, then approval. An open or closed plan shows its number of
  // checks.
  function headStatus(): ReactNode {
    if (isBusy)
      return (
        <Status variant="busy">
          {close.isPending ? t("tests.assertions.closing") : t("tests.assertions.generating")}
        </Status>
      );
    return isApproved ? <Status variant="ok">{t("tests.assertions.generated")}</Status> : checks;
  }

  // Used when the list holds steps alone. The wording depends on whether checks can still be
  // added, and if not, on whether a test was made.
  function withoutChecksNote(): string {
    if (isOpen) return t("tests.assertions.noChecksProposedPoint");
    return isApproved
      ? t("tests.assertions.noChecksAddedReplay")
      : t("tests.assertions.noChecksAdded");
  }

  // The first case that holds wins. A blank check is named before the general notes because it
  // explains why the approve button is disabled.
  function footerNote(): string {
    if (isBusy)
      return close.isPending
        ? t("tests.assertions.closingPlan")
        : t("tests.assertions.generatingTestFile");
    if (isApproved) return t("tests.assertions.testGeneratedWith", { checks });
    if (isClosed) return t("tests.assertions.closedWithoutGeneratingTest");
    if (hasBlankCheck) return t("tests.assertions.describeEveryCheckBefore");
    return isWaiting
      ? t("tests.assertions.morvintStudioWaitingOn")
      : t("tests.assertions.approvingGeneratesTestFile");
  }

  return (
    <Card stripe={isOpen ? "accent" : undefined} data-testid="test-assertions-card">
      <Head
        title={
          isApproved ? t("tests.assertions.recordedTest") : t("tests.assertions.reviewRecordedTest")
        }
        status={headStatus()}
      >
        <span title={specPath ?? payload.testTitle} className="block truncate">
          {specPath ? (
            <code className="font-mono text-micro">{fileNameOf(specPath)}</code>
          ) : (
            payload.testTitle
          )}
        </span>
      </Head>
      <ProposalList items={items} isFrozen={!isOpen || isBusy} onChange={edit} />
      {!items.some(isAssertionItem) && (
        <p className="px-3 pb-2 text-small text-3">{withoutChecksNote()}</p>
      )}
      <div className="flex flex-wrap items-center justify-end gap-2 border-t py-2 pr-2 pl-3">
        <p className="mr-auto text-small text-2">{footerNote()}</p>
        {isApproved && (
          <Button size="sm" disabled={!specPath} onClick={() => specPath && openSpec(specPath)}>
            {t("tests.assertions.openTestFile")}
          </Button>
        )}
        {isOpen && (
          <span className="flex flex-wrap justify-end gap-2">
            {isWaiting && (
              <Button size="sm" variant="ghost" disabled={isBusy} onClick={() => close.mutate()}>
                {t("tests.assertions.closeWithoutGenerating")}
              </Button>
            )}
            <Button
              size="sm"
              variant="ask"
              busy={approve.isPending}
              disabled={close.isPending || hasBlankCheck || !proposalId}
              onClick={() => approve.mutate(items)}
            >
              {approve.isPending
                ? t("tests.assertions.generating")
                : t("tests.assertions.approveGenerate")}
            </Button>
          </span>
        )}
      </div>
    </Card>
  );
}
