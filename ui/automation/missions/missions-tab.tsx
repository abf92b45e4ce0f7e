/*
 * Lists the missions as cards and opens the details dialog for one of them. The list query belongs
 * to the parent; this component picks between failure, loading, empty and filled views. Opening
 * details first fetches the mission into the query cache and shows the dialog only after that
 * succeeds, so the dialog finds its data ready.
 */
import { useQueryClient, type UseQueryResult } from "@tanstack/react-query";
import { Target } from "lucide-react";
import { useState } from "react";
import type { MissionSummaryView } from "#bridge/contracts/mission.ts";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Status } from "#ui/kit/status.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAction } from "../use-action.ts";
import { useDialogSubject } from "../use-dialog-subject.ts";
import { MissionCard } from "./mission-card.tsx";
import { type DetailsTab, MissionDetailsDialog } from "./mission-details-dialog.tsx";
import { missionQuery, type MissionRef } from "./use-missions.ts";

interface MissionsTabProps {
  list: UseQueryResult<MissionSummaryView[]>;
  onCreate: () => void;
}

export function MissionsTab({ list, onCreate }: MissionsTabProps) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const details = useDialogSubject<MissionRef>();
  // Kept here rather than in the dialog, because the card that opens it decides the first tab.
  const [tab, setTab] = useState<DetailsTab>("overview");
  // A staleTime of 0 forces a new fetch even if the mission is cached. The result lands in the
  // cache under the same key the dialog reads.
  const load = useAction(
    (ref: MissionRef) => queryClient.fetchQuery({ ...missionQuery(ref), staleTime: 0 }),
    { failure: t("automation.missions.failedLoadMissionConsensus") },
  );
  // Only the two identifying fields are taken from the summary, so the dialog's subject is a bare
  // reference. If the fetch fails, show is not called and the failure message is what the user
  // gets.
  const openMissionDetails = ({ projectId, slug }: MissionRef, firstTab: DetailsTab) => {
    setTab(firstTab);
    load.mutate({ projectId, slug }, { onSuccess: (_mission, ref) => details.show(ref) });
  };

  // A failed refresh is silent: the list stays as it was.
  if (list.isLoadingError)
    return (
      <LoadFailure
        title={t("automation.missions.errorLoadingMissions")}
        error={list.error}
        onRetry={list.refetch}
      />
    );
  // Past the check above, missing data means the first load has not finished.
  const missions = list.data;
  if (!missions)
    return <Status variant="busy">{t("automation.missions.loadingAutonomousMissions")}</Status>;
  // The dialog is rendered only beside a filled list, so it also goes away if the list becomes
  // empty.
  if (missions.length === 0) return <NoMissions onCreate={onCreate} />;
  // The key joins project and slug because a slug may repeat across projects: "default:demo" has
  // no project and differs from "3:demo".
  return (
    <div className="flex flex-col gap-3">
      {missions.map((mission) => (
        <MissionCard
          key={`${mission.projectId ?? "default"}:${mission.slug}`}
          mission={mission}
          onOpenDetails={(firstTab) => openMissionDetails(mission, firstTab)}
        />
      ))}
      {details.subject && (
        <MissionDetailsDialog
          {...details.props}
          missionRef={details.subject}
          tab={tab}
          onTabChange={setTab}
        />
      )}
    </div>
  );
}

/**
 * The phrase's `code` part is rendered in the monospaced element given here, so the name must
 * match the translation.
 */
function NoMissions({ onCreate }: Pick<MissionsTabProps, "onCreate">) {
  const { t } = useTranslator("home");
  return (
    <EmptyState
      icon={<Target />}
      title={t("automation.missions.noAutonomousMissionsFound")}
      className="mx-auto max-w-lg py-12"
      action={
        <Button size="sm" onClick={onCreate}>
          {t("automation.missions.createMission")}
        </Button>
      }
    >
      {richText(t("automation.missions.setUpMission"), {
        code: <code className="font-mono text-code" />,
      })}
    </EmptyState>
  );
}
