/*
 * Sums up the tool calls of one answer in a line of counts and opens into one card per call. Each
 * call's state is worked out from the call, whether the answer is still streaming, and which calls
 * wait for the user. The counts, the subject named in the line and the cards all come from that
 * one list of states, so they agree with each other. Reports of sub-agents are read in addition,
 * since a call can end normally and still be partial.
 */
import { useAtomValue } from "jotai";
import { Wrench } from "lucide-react";
import { memo, useMemo, useState } from "react";
import { Card } from "#ui/kit/card.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import { Collapse } from "#ui/kit/collapse.tsx";
import { LazyStack } from "#ui/kit/lazy-mount.tsx";
import { Status } from "#ui/kit/status.tsx";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAskingCalls } from "#ui/shared/user-input/use-user-input.ts";
import type { CallState } from "../cards/frame/card-input.ts";
import { ToolCardRows } from "../cards/frame/tool-card.tsx";
import { parseSubagentResult } from "../cards/subagent-records.ts";
import { ToolCallCard } from "../cards/tag-card.tsx";
import { subjectOfCall } from "../cards/tool-data.ts";
import { type ToolCall, toolCallState } from "./tool-calls.ts";

/** All tool calls of a message, as one line that opens into their cards. */
export const ToolActivityGroup = memo(function ToolActivityGroup({
  calls,
  isStreaming,
}: {
  calls: readonly ToolCall[];
  isStreaming: boolean;
}) {
  const { t } = useTranslator("chat");
  const [isOpen, setOpen] = useState(false);
  const asking = useAskingCalls(useAtomValue(selectedChatIdAtom));
  // The asking calls belong to the whole chat, so only the answer being written may claim them.
  // Otherwise the groups of older answers would show the status as well.
  const isAsking = isStreaming && asking.size > 0;
  // These objects are new on each render. The cards below take call, result and state as separate
  // props, so their memo still skips those that did not change.
  const items = calls.map((call) => ({
    ...call,
    state: toolCallState(call, { isStreaming, asking }),
  }));
  const countOf = (wanted: CallState) => items.filter(({ state }) => state === wanted).length;
  // Five states are counted, here and in the next line. A call in any other state adds nothing,
  // and the line says "completed" only when all five counts are 0, nobody is asked and no report
  // is partial. With three calls, one of them pending, it says one is running.
  const [running, waiting, failed] = [countOf("pending"), countOf("waiting"), countOf("aborted")];
  const [skipped, cut] = [countOf("skipped"), countOf("cut")];
  // Reads the results again only when the calls change. Those of tools other than the two that
  // report as sub-agents are not parsed at all, and one partial report is enough.
  const isPartial = useMemo(() => calls.some(hasPartialReport), [calls]);
  const findCall = (wanted: CallState) => items.find(({ state }) => state === wanted)?.call;
  // The call that needs the user comes first, then one that runs, then one that waits, whatever
  // their order in the answer. A waiting call before a pending one therefore yields the pending
  // one. With none of these the line names no subject.
  const nextCall = findCall("asking") ?? findCall("pending") ?? findCall("waiting");
  return (
    <Card data-testid="tool-activity-group" className="text-ui">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex h-form w-full cursor-pointer items-center gap-2 px-2 whitespace-nowrap -outline-offset-2 transition-colors hover:bg-hover"
      >
        <Wrench className="text-3 icon-14" />
        {/* Where there is no room for the number of calls, it wraps out of view. */}
        <span className="flex h-[1lh] min-w-0 flex-1 flex-wrap items-center gap-x-2 overflow-hidden text-left">
          <span className="max-w-full truncate font-medium">
            {t("transcript.message.toolActivity")}
          </span>
          <span className="min-w-0 grow basis-12 truncate text-small text-3">
            {t("transcript.message.callCount", { count: calls.length })}{" "}
            <span className="ml-1 font-mono text-micro">
              {nextCall && <CallSubject {...nextCall} />}
            </span>
          </span>
        </span>
        {isAsking && <Status variant="ask">{t("waitingForYou")}</Status>}
        {!isAsking && running > 0 && (
          <Status variant="busy">{t("transcript.message.running", { running })}</Status>
        )}
        {waiting > 0 && (
          <Status variant="off">{t("transcript.message.waiting", { waiting })}</Status>
        )}
        {failed > 0 && (
          <Status variant="danger">{t("transcript.message.failed", { failed })}</Status>
        )}
        {skipped > 0 && (
          <Status variant="off">{t("transcript.message.skipped", { skipped })}</Status>
        )}
        {cut > 0 && <Status variant="off">{t("transcript.message.cut", { cut })}</Status>}
        {isPartial && <Status variant="warn">{t("transcript.cards.partial")}</Status>}
        {!isAsking && !isPartial && running + waiting + failed + skipped + cut === 0 && (
          <Status variant="ok">{t("transcript.message.completed")}</Status>
        )}
        <Chevron open={isOpen} />
      </button>
      <Collapse open={isOpen} className="max-h-[min(50vh,var(--height-lg))] overflow-y-auto">
        <ToolCardRows value>
          <LazyStack items={items} pageSize={20} itemHeight={45} gap="">
            {({ call, result, state }) => (
              <McpToolActivityCard key={call.id} call={call} result={result} state={state} />
            )}
          </LazyStack>
        </ToolCardRows>
      </Collapse>
    </Card>
  );
});

/** A sub-agent has said itself that it did not finish. */
const hasPartialReport = ({ call, result }: ToolCall) =>
  /^(?:spawn_subagent|plan_task_graph)$/.test(call.attributes.tool ?? "") &&
  parseSubagentResult(result?.content ?? "")?.status === "partial";

/** The tool and what it works on, for those who wait. */
function CallSubject({ attributes, content }: ToolCall["call"]) {
  const subject = useMemo(() => subjectOfCall(content), [content]);
  // Missing parts are dropped before joining, so no stray space is left: "read" and "a.ts" give
  // "read a.ts", and without a subject it is just "read".
  return [attributes.tool, subject].filter(Boolean).join(" ");
}

/** A call together with its result. */
const McpToolActivityCard = memo(function McpToolActivityCard({
  call,
  result,
  state,
}: ToolCall & { state: CallState | null }) {
  // Without a state the card gets no outcome at all, even if there is a result. With a state but
  // no result yet, the content and the exit code are undefined.
  const outcome = state
    ? {
        state,
        resultContent: result?.content,
        exitCode: result?.attributes["exit-code"],
      }
    : undefined;
  return <ToolCallCard properties={call.attributes} content={call.content} outcome={outcome} />;
});
