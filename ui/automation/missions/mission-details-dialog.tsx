/*
 * Shows one mission in a tabbed dialog and keeps it current by polling while the dialog is open.
 * The mission comes from the query cache under its reference, and the panels below receive it, or
 * parts of it, as plain props without fetching anything themselves. The parent owns both the open
 * state and the selected tab, so it can pick the tab before the dialog appears. The workspace card
 * stays above the tabs whichever one is selected.
 */
import { useQuery } from "@tanstack/react-query";
import { Copy, FolderOpen, MessageSquare } from "lucide-react";
import type { MissionChatRun, MissionTeamMember, MissionView } from "#bridge/contracts/mission.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#ui/kit/tabs.tsx";
import { titleCaseWords } from "#ui/shared/text.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { BotName } from "../bot-name.tsx";
import type { OpenState } from "../use-dialog-subject.ts";
import { useOpenChat } from "../use-open-chat.ts";
import { ArtifactsPanel } from "./artifacts-panel.tsx";
import { copyText } from "./copy-text.ts";
import { DetailsSection, Rows } from "./details-section.tsx";
import { MilestonesPanel } from "./milestones-panel.tsx";
import { MissionStatusBadge } from "./status-badge.tsx";
import { ledgerPollMs, missionQuery, type MissionRef, showInFolder } from "./use-missions.ts";

/**
 * Each value needs a Tab and a TabPanel with the same value in the dialog below. Callers also use
 * these names to choose the first tab.
 */
export type DetailsTab = "overview" | "chats" | "artifacts" | "team" | "ledger";

interface MissionDetailsDialogProps extends OpenState {
  missionRef: MissionRef;
  tab: DetailsTab;
  /**
   * The dialog holds no tab state of its own: a click only reports the new tab, and the panel
   * changes once the parent passes it back as `tab`.
   */
  onTabChange: (tab: DetailsTab) => void;
}

/**
 * What remains in `dialog` after the named props is the open state, which is passed on to Dialog
 * and also read here.
 */
export function MissionDetailsDialog({
  missionRef,
  tab,
  onTabChange,
  ...dialog
}: MissionDetailsDialogProps) {
  const { t } = useTranslator("home");
  // The options after the spread override those of missionQuery. Closing the dialog disables the
  // query, which stops the polling, but the data already cached is still returned.
  const { data: mission } = useQuery({
    ...missionQuery(missionRef),
    enabled: dialog.open,
    refetchInterval: ledgerPollMs,
  });
  // Nothing renders until the mission is in the cache. MissionsTab fetches it under the same query
  // before it shows the dialog, so there is normally no empty first render. The check has to stay
  // below the hooks.
  if (!mission) return null;
  // The defaults stand in for undefined lists, so the tab labels count 0 and the chats panel can
  // read a length.
  const { chatRuns = [], artifacts = [] } = mission;
  // The spread comes first, so the props written after it win. The close button goes through
  // onOpenChange, the same path by which the parent learns of a closing dialog.
  return (
    <Dialog
      {...dialog}
      size="xl"
      // A fixed height keeps the tabs in place when their contents differ.
      className="h-5/6"
      title={
        <span className="flex flex-wrap items-center gap-2">
          <span className="own-direction">{mission.title}</span>
          <MissionStatusBadge status={mission.status} />
        </span>
      }
      footer={<Button onClick={() => dialog.onOpenChange(false)}>{t("common:close")}</Button>}
    >
      <Workspace mission={mission} />
      <Tabs value={tab} onValueChange={onTabChange}>
        <TabList aria-label={t("automation.missions.mission")} className="mt-2 mb-4">
          <Tab value="overview">{t("automation.missions.milestones")}</Tab>
          <Tab value="chats">{t("automation.missions.aiChats", { count: chatRuns.length })}</Tab>
          <Tab value="artifacts">
            {t("automation.missions.outputReports", { count: artifacts.length })}
          </Tab>
          <Tab value="team">{t("automation.missions.team")}</Tab>
          <Tab value="ledger">{t("automation.missions.ledgerLog")}</Tab>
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

/**
 * Needs just the project name and the folder path. The path serves three uses: opening the folder,
 * copying, and display.
 */
function Workspace({ mission: { projectName, missionDirPath } }: { mission: MissionView }) {
  const { t } = useTranslator("home");
  // The path wraps instead of being cut off and can be selected. The rich text element is matched
  // by the name `path`, so that name has to agree with the translated phrase.
  return (
    <Card variant="sunken" className="px-3 py-2">
      <div className="flex items-center gap-1">
        <span className="min-w-0 flex-1 truncate font-medium">
          {t("automation.missions.workspace", { projectName })}
        </span>
        <Button size="sm" variant="ghost" onClick={() => showInFolder(missionDirPath)}>
          <FolderOpen />
          {t("automation.missions.openFolder")}
        </Button>
        <Button
          size="sm"
          variant="ghost"
          onClick={() => copyText(missionDirPath, t("automation.missions.workspacePathCopied"))}
        >
          <Copy />
          {t("automation.missions.copyPath")}
        </Button>
      </div>
      <p className="text-micro wrap-anywhere text-3">
        {richText(t("automation.missions.location", { missionDirPath }), {
          path: <span className="font-mono select-text" />,
        })}
      </p>
    </Card>
  );
}

/**
 * Rows are keyed by chat id, so the list must hold at most one run per chat; a duplicate would
 * give React two equal keys.
 */
function ChatRuns({ runs }: { runs: MissionChatRun[] }) {
  const { t, format } = useTranslator("home");
  const openChat = useOpenChat();
  // With no runs the empty state explains the tab, and the list below it renders without rows.
  // Summary and date are optional per run: without lastRunAt the date line is left out, so no
  // invalid date is ever formatted for it.
  return (
    <DetailsSection
      title={t("automation.missions.aiExecutionChatHistories")}
      description={t("automation.missions.fullConversationalTurnsTool")}
    >
      {runs.length === 0 && (
        <EmptyState icon={<MessageSquare />} title={t("automation.missions.noAiChatHistories")}>
          {t("automation.missions.whenMissionStartedEach")}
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
                  {t("automation.missions.executedOn", { date: format.date(new Date(lastRunAt)) })}
                </p>
              )}
            </div>
            <Button size="sm" onClick={() => openChat(chatId)}>
              {t("automation.missions.openChat", { chatId })}
            </Button>
          </li>
        ))}
      </Rows>
    </DetailsSection>
  );
}

/**
 * Rows are keyed by position, so two members with the same name do not clash. A member without
 * mcpTools is treated as having an empty list and gets no tools line.
 */
function Team({ members }: { members: MissionTeamMember[] }) {
  const { t } = useTranslator("home");
  return (
    <DetailsSection title={t("automation.missions.specializedWorkerTeam")}>
      <Rows>
        {members.map(({ name, role, responsibilities, mcpTools = [] }, index) => (
          <li key={index}>
            <div className="flex flex-wrap items-center gap-x-2">
              <BotName name={name} />
              <span className="text-small text-3">{titleCaseWords(role)}</span>
            </div>
            <p className="text-2">{responsibilities}</p>
            {mcpTools.length > 0 && (
              <p className="text-small text-3">
                {t("automation.missions.mcps", { mcpTools: mcpTools.join(", ") })}
              </p>
            )}
          </li>
        ))}
      </Rows>
    </DetailsSection>
  );
}

/**
 * Decisions and history are plain entries without ids, so both lists use the position as the key
 * and may repeat an entry. The decisions section disappears when empty, but the history section
 * keeps its title even with no entries.
 */
function Ledger({ mission: { decisions, history } }: { mission: MissionView }) {
  const { t } = useTranslator("home");
  return (
    <div className="flex flex-col gap-6 select-text">
      {decisions.length > 0 && (
        <DetailsSection title={t("automation.missions.consensusDecisionsLog")}>
          <ul className="mt-2 list-disc pl-4 wrap-anywhere">
            {decisions.map((decision, index) => (
              <li key={index}>{decision}</li>
            ))}
          </ul>
        </DetailsSection>
      )}
      <DetailsSection title={t("automation.missions.executionLedgerHistory")}>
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
