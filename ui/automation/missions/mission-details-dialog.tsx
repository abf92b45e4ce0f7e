import { useQuery } from "@tanstack/react-query";
import { Copy, FolderOpen, MessageSquare } from "lucide-react";
import type { MissionChatRun, MissionTeamMember, MissionView } from "#bridge/contracts/mission.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#ui/kit/tabs.tsx";
import { titleCaseWords } from "#ui/shared/text.ts";
import { BotName } from "../bot-name.tsx";
import type { OpenState } from "../use-dialog-subject.ts";
import { useOpenChat } from "../use-open-chat.ts";
import { ArtifactsPanel } from "./artifacts-panel.tsx";
import { copyText } from "./copy-text.ts";
import { DetailsSection, Rows } from "./details-section.tsx";
import { MilestonesPanel } from "./milestones-panel.tsx";
import { MissionStatusBadge } from "./status-badge.tsx";
import { ledgerPollMs, missionQuery, type MissionRef, showInFolder } from "./use-missions.ts";

export type DetailsTab = "overview" | "chats" | "artifacts" | "team" | "ledger";

interface MissionDetailsDialogProps extends OpenState {
  missionRef: MissionRef;
  tab: DetailsTab;
  onTabChange: (tab: DetailsTab) => void;
}

export function MissionDetailsDialog({
  missionRef,
  tab,
  onTabChange,
  ...dialog
}: MissionDetailsDialogProps) {
  const { data: mission } = useQuery({
    ...missionQuery(missionRef),
    enabled: dialog.open,
    refetchInterval: ledgerPollMs,
  });
  if (!mission) return null;
  const { chatRuns = [], artifacts = [] } = mission;
  return (
    <Dialog
      {...dialog}
      size="xl"
      // A fixed height keeps the tabs in place when their contents differ.
      className="h-5/6"
      title={
        <span className="flex flex-wrap items-center gap-2">
          {mission.title}
          <MissionStatusBadge status={mission.status} />
        </span>
      }
      footer={<Button onClick={() => dialog.onOpenChange(false)}>Close</Button>}
    >
      <Workspace mission={mission} />
      <Tabs value={tab} onValueChange={onTabChange}>
        <TabList aria-label="Mission" className="mt-2 mb-4">
          <Tab value="overview">Milestones</Tab>
          <Tab value="chats">{`AI Chats (${chatRuns.length})`}</Tab>
          <Tab value="artifacts">{`Output Reports (${artifacts.length})`}</Tab>
          <Tab value="team">Team</Tab>
          <Tab value="ledger">Ledger & Log</Tab>
        </TabList>
        <TabPanel value="overview">
          <MilestonesPanel mission={mission} />
        </TabPanel>
        <TabPanel value="chats">
          <ChatRuns runs={chatRuns} />
        </TabPanel>
        <TabPanel value="artifacts">
          <ArtifactsPanel mission={mission} />
        </TabPanel>
        <TabPanel value="team">
          <Team members={mission.teamRoster} />
        </TabPanel>
        <TabPanel value="ledger">
          <Ledger mission={mission} />
        </TabPanel>
      </Tabs>
    </Dialog>
  );
}

function Workspace({ mission: { projectName, missionDirPath } }: { mission: MissionView }) {
  return (
    <Card variant="sunken" className="px-3 py-2">
      <div className="flex items-center gap-1">
        <span className="min-w-0 flex-1 truncate font-medium">Workspace: {projectName}</span>
        <Button size="sm" variant="ghost" onClick={() => showInFolder(missionDirPath)}>
          <FolderOpen />
          Open Folder
        </Button>
        <Button
          size="sm"
          variant="ghost"
          onClick={() => copyText(missionDirPath, "Workspace path copied")}
        >
          <Copy />
          Copy Path
        </Button>
      </div>
      <p className="text-micro wrap-anywhere text-3">
        Location: <span className="font-mono select-text">{missionDirPath}</span>
      </p>
    </Card>
  );
}

function ChatRuns({ runs }: { runs: MissionChatRun[] }) {
  const openChat = useOpenChat();
  return (
    <DetailsSection
      title="AI Execution & Chat Histories"
      description="Full conversational turns and tool activities executed by specialist bots."
    >
      {runs.length === 0 && (
        <EmptyState icon={<MessageSquare />} title="No AI Chat Histories Yet">
          When the mission is started, each milestone dispatches an AI worker turn that creates a
          tracked chat session.
        </EmptyState>
      )}
      <Rows>
        {runs.map(({ chatId, botName, milestoneTitle, lastRunAt, summary }) => (
          <li key={chatId} className="flex items-start gap-3">
            <div className="min-w-0 flex-1">
              <BotName name={botName} />
              <p>{milestoneTitle}</p>
              {summary && <p className="text-small text-2">{summary}</p>}
              {lastRunAt && (
                <p className="text-micro text-3">
                  Executed on {new Date(lastRunAt).toLocaleString()}
                </p>
              )}
            </div>
            <Button size="sm" onClick={() => openChat(chatId)}>{`Open Chat #${chatId}`}</Button>
          </li>
        ))}
      </Rows>
    </DetailsSection>
  );
}

function Team({ members }: { members: MissionTeamMember[] }) {
  return (
    <DetailsSection title="Specialized Worker Team">
      <Rows>
        {members.map(({ name, role, responsibilities, mcpTools = [] }, index) => (
          <li key={index}>
            <div className="flex flex-wrap items-center gap-x-2">
              <BotName name={name} />
              <span className="text-small text-3">{titleCaseWords(role)}</span>
            </div>
            <p className="text-2">{responsibilities}</p>
            {mcpTools.length > 0 && (
              <p className="text-small text-3">MCPs: {mcpTools.join(", ")}</p>
            )}
          </li>
        ))}
      </Rows>
    </DetailsSection>
  );
}

function Ledger({ mission: { decisions, history } }: { mission: MissionView }) {
  return (
    <div className="flex flex-col gap-6 select-text">
      {decisions.length > 0 && (
        <DetailsSection title="Consensus Decisions Log">
          <ul className="mt-2 list-disc pl-4 wrap-anywhere">
            {decisions.map((decision, index) => (
              <li key={index}>{decision}</li>
            ))}
          </ul>
        </DetailsSection>
      )}
      <DetailsSection title="Execution Ledger & History">
        <Rows>
          {history.map((entry, index) => (
            <li key={index} className="font-mono text-micro text-2">
              {entry}
            </li>
          ))}
        </Rows>
      </DetailsSection>
    </div>
  );
}
