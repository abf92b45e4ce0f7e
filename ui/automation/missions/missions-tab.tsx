import { useQueryClient, type UseQueryResult } from "@tanstack/react-query";
import { Target } from "lucide-react";
import { useState } from "react";
import type { MissionSummaryView } from "#bridge/contracts/mission.ts";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Status } from "#ui/kit/status.tsx";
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
  const queryClient = useQueryClient();
  const details = useDialogSubject<MissionRef>();
  const [tab, setTab] = useState<DetailsTab>("overview");
  const load = useAction(
    (ref: MissionRef) => queryClient.fetchQuery({ ...missionQuery(ref), staleTime: 0 }),
    { failure: "Failed to load mission consensus" },
  );
  const openMissionDetails = ({ projectId, slug }: MissionRef, firstTab: DetailsTab) => {
    setTab(firstTab);
    load.mutate({ projectId, slug }, { onSuccess: (_mission, ref) => details.show(ref) });
  };

  // A failed refresh is silent: the list stays as it was.
  if (list.isLoadingError)
    return <LoadFailure title="Error loading missions" error={list.error} onRetry={list.refetch} />;
  const missions = list.data;
  if (!missions) return <Status variant="busy">Loading autonomous missions…</Status>;
  if (missions.length === 0) return <NoMissions onCreate={onCreate} />;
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

function NoMissions({ onCreate }: Pick<MissionsTabProps, "onCreate">) {
  return (
    <EmptyState
      icon={<Target />}
      title="No Autonomous Missions Found"
      className="mx-auto max-w-lg py-12"
      action={
        <Button size="sm" onClick={onCreate}>
          Create Mission
        </Button>
      }
    >
      Set up a mission (e.g. Lead Generation & Outreach, Feature Refactoring, or QA Sentinel). The
      Lead Strategist decomposes milestones, assembles specialist coworker bots, and keeps a
      persistent memory log in{" "}
      <code className="font-mono text-code">.morvint/missions/consensus.md</code>.
    </EmptyState>
  );
}
