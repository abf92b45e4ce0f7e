/*
 * Shows the calls of a mission's worker that wait for approval, and sends the user's decision to
 * the host. The chat's list is filtered from the window's user input requests, and each approval
 * gets its own panel with its own mutation. A panel takes no press until it counts as noticed, and
 * its key depends on the whole list, so a change in the list mounts the panels anew.
 */
import { useMutation } from "@tanstack/react-query";
import type { MissionPendingApproval, MissionView } from "#bridge/contracts/mission.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { askingStrip } from "./asking-strip.ts";
import { readableCall, revealAll } from "./consent-preview.ts";
import { useIsNoticed } from "./use-is-noticed.ts";
import { useUserInputRequests } from "./use-user-input.ts";

/** Asks for the calls of a mission's worker that wait in a chat. */
export function ChatMissionApprovals({ chatId }: { chatId: number }) {
  const asked = [...useUserInputRequests().values()].flatMap(({ status, descriptor }) =>
    status === "awaiting" && descriptor.chatId === chatId && descriptor.kind === "mission-approval"
      ? descriptor
      : [],
  );
  // With approvals `a` and `b` the place is `a b`, and the second key is `a bb`. Once `a` has
  // gone, that key becomes `bb`, so React mounts the panel of `b` again and its noticed state
  // starts over.
  const place = placeOf(asked.map(({ approval }) => approval));
  return asked.map(({ projectId, missionSlug: slug, approval }) => (
    <MissionApproval key={place + approval.id} mission={{ projectId, slug }} approval={approval} />
  ));
}

/**
 * Belongs into the keys of approvals that stand together. When one has gone, the next is in its place, and has to be
 * noticed there like a new one: it may be under the pointer of somebody who is about to press.
 */
export const placeOf = (approvals: MissionPendingApproval[]): string =>
  approvals.map(({ id }) => id).join(" ");

/**
 * The categories that have a sentence of their own under `automation.missions.asks`. An approval
 * of another category shows its summary instead.
 */
const askedCategories = [
  "external_communication",
  "git_push",
  "financial_spend",
  "destructive_fs",
] as const;

interface MissionApprovalProps {
  mission: Pick<MissionView, "projectId" | "slug">;
  approval: MissionPendingApproval;
}

/**
 * The id is split off from what is shown: it goes back to the host exactly as it came, while the
 * other fields pass through `revealAll`.
 */
export function MissionApproval({
  mission: { projectId, slug },
  approval: { id: approvalId, ...asked },
}: MissionApprovalProps) {
  const approval = revealAll({ ...asked, command: asked.command && readableCall(asked.command) });
  const category = askedCategories.find((each) => each === approval.actionCategory);
  const { t } = useTranslator("home");
  const decide = useMutation({
    mutationFn: (decision: "approved" | "rejected") =>
      ipcClient.mission.approveAction({ projectId, slug, approvalId, decision }),
    // The decision is also the last part of the translation key, so both values need a text there.
    onSuccess: (_mission, decision) => showSuccess(t(`automation.missions.action.${decision}`)),
    onError: (error) =>
      showError(errorMessage(error) || t("automation.missions.failedResolveApproval")),
  });
  // The hook stands first on purpose. After `decide.isPending ||` it would be skipped during a
  // mutation, and React needs the same hooks in each render.
  const isLocked = !useIsNoticed() || decide.isPending;
  return (
    <section aria-label={t("chat:consent")} className={cn(askingStrip, "flex flex-col gap-2 p-3")}>
      <p className="font-medium">
        {category
          ? t(`automation.missions.asks.${category}`, { bot: approval.requestingBot })
          : approval.summary}
      </p>
      {approval.command && (
        <code className="rounded-2 border bg-paper px-2 py-1 font-mono text-code wrap-anywhere whitespace-pre-wrap select-text">
          {approval.command}
        </code>
      )}
      <div className="flex flex-wrap items-center gap-2 text-small text-2">
        <span>{t("automation.missions.bot", { requestingBot: approval.requestingBot })}</span>·
        <span className="mr-auto">{t("automation.missions.tool", { tool: approval.tool })}</span>
        <Button size="sm" disabled={isLocked} onClick={() => decide.mutate("rejected")}>
          {t("automation.missions.reject")}
        </Button>
        <Button
          size="sm"
          variant="ask"
          disabled={isLocked}
          onClick={() => decide.mutate("approved")}
        >
          {t("automation.missions.approve")}
        </Button>
      </div>
    </section>
  );
}
