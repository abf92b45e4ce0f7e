/*
 * Lists the artifacts of a mission and shows the content of one in a dialog. A row's view button
 * calls up to the panel, which makes that artifact the subject of the dialog and asks the host for
 * its content; the answer comes back down as `content`. Opening in the editor and showing in the
 * folder skip the panel's state and pass the full path straight to their helpers. Names, paths and
 * sizes come with the mission, so only the content has to be read.
 */
import { File, FileText, FolderOpen } from "lucide-react";
import type { MissionArtifact, MissionView } from "#bridge/contracts/mission.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAction } from "../use-action.ts";
import { type OpenState, useDialogSubject } from "../use-dialog-subject.ts";
import { copyText } from "./copy-text.ts";
import { DetailsSection, Rows } from "./details-section.tsx";
import { formatTime, openInSystemEditor, showInFolder } from "./use-missions.ts";

export function ArtifactsPanel({ mission }: { mission: MissionView }) {
  const { t } = useTranslator("home");
  // A mission without `artifacts` counts as one with none, so the empty state shows and `length`
  // and `map` below have a list to work on.
  const { projectId, slug, missionDirPath, artifacts = [] } = mission;
  // Keeps which artifact the viewer is about, along with its open state. The dialog is rendered
  // only once there is a subject, so it can rely on having an artifact.
  const viewer = useDialogSubject<MissionArtifact>();
  // One action serves all the rows, as one viewer is open at a time. As long as it has no data,
  // the viewer gets null for the content.
  const read = useAction(ipcClient.mission.readArtifact, {
    failure: t("automation.missions.failedLoadArtifactContent"),
  });
  // Opens the viewer first and then starts the read, so the dialog appears at once and shows that
  // it is loading. The host gets the relative path, together with the project and slug that name
  // the mission.
  const openMissionArtifact = (artifact: MissionArtifact) => {
    viewer.show(artifact);
    read.mutate({ projectId, slug, relativePath: artifact.relativePath });
  };
  return (
    <DetailsSection
      title={t("automation.missions.missionOutputReportsDeliverables")}
      description={t("automation.missions.savedArtifactsReportsCertifications")}
      action={
        <Button size="sm" onClick={() => showInFolder(`${missionDirPath}/artifacts`)}>
          <FolderOpen />
          {t("automation.missions.openArtifactsDir")}
        </Button>
      }
    >
      {artifacts.length === 0 && (
        <EmptyState icon={<FileText />} title={t("automation.missions.noOutputReportsGenerated")}>
          {t("automation.missions.artifactsSuchAsQa")}
        </EmptyState>
      )}
      <Rows>
        {artifacts.map((artifact) => (
          <ArtifactRow
            key={artifact.relativePath}
            artifact={artifact}
            onView={() => openMissionArtifact(artifact)}
          />
        ))}
      </Rows>
      {viewer.subject && (
        <ArtifactViewerDialog
          {...viewer.props}
          artifact={viewer.subject}
          isLoading={read.isPending}
          content={read.data?.content ?? null}
        />
      )}
    </DetailsSection>
  );
}

/**
 * The size is in bytes and shown in kilobytes with one decimal. Dividing by 102.4 gives tenths of
 * a kilobyte, which are rounded and then divided by 10: 1536 bytes make 15 tenths, shown as 1.5,
 * while 5 bytes round to 0.
 */
function ArtifactRow({ artifact, onView }: { artifact: MissionArtifact; onView: () => void }) {
  const { t, format } = useTranslator("home");
  // The relative path is for display, the full path for the calls that open the file or its
  // folder. `isReport` changes only the icon and the badge.
  const { name, isReport, size, updatedAt, relativePath, fullPath } = artifact;
  return (
    <li className="flex items-center gap-2">
      <span className="text-2 icon-16">{isReport ? <FileText /> : <File />}</span>
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <span className="truncate font-medium">{name}</span>
          {isReport && <Badge>{t("automation.missions.report")}</Badge>}
        </div>
        <p className="truncate text-micro text-3">
          {t("automation.missions.kb", {
            size: format.number(Math.round(size / 102.4) / 10),
            updatedAt: formatTime(format, updatedAt),
            relativePath,
          })}
        </p>
      </div>
      <Button size="sm" onClick={onView}>
        {t("automation.missions.view")}
      </Button>
      <Tooltip text={t("automation.missions.openInSystemEditor")}>
        <Button size="sm" onClick={() => openInSystemEditor(fullPath)}>
          {t("automation.missions.open")}
        </Button>
      </Tooltip>
      <IconButton
        size="sm"
        label={t("automation.missions.showInFolder")}
        onClick={() => showInFolder(fullPath)}
      >
        <FolderOpen />
      </IconButton>
    </li>
  );
}

interface ArtifactViewerDialogProps extends OpenState {
  artifact: MissionArtifact;
  /**
   * Comes before `content`: while it is true the busy state shows, so a null that only means "not
   * read yet" is not reported as a file that can't be shown.
   */
  isLoading: boolean;
  /**
   * Null when there is no text to show, an empty string when the file has nothing in it. The
   * dialog has different words for the two, but the copy button is disabled for both.
   */
  content: string | null;
}

/**
 * The open state is not used up here but passed on to `Dialog`, and the footer's last button
 * closes through the same `onOpenChange`.
 */
function ArtifactViewerDialog({
  artifact,
  isLoading,
  content,
  ...dialog
}: ArtifactViewerDialogProps) {
  const { t } = useTranslator("home");
  return (
    <Dialog
      {...dialog}
      size="xl"
      className="h-5/6"
      title={artifact.name}
      description={<span className="font-mono text-micro">{artifact.fullPath}</span>}
      footer={
        <>
          <Button
            disabled={!content}
            onClick={() =>
              copyText(content ?? "", t("automation.missions.artifactContentCopiedClipboard"))
            }
          >
            {t("automation.missions.copy")}
          </Button>
          <Button className="mr-auto" onClick={() => openInSystemEditor(artifact.fullPath)}>
            {t("automation.missions.openInEditor")}
          </Button>
          <Button onClick={() => dialog.onOpenChange(false)}>{t("common:close")}</Button>
        </>
      }
    >
      <Card variant="sunken" className="min-h-full px-2.5 py-2">
        {isLoading ? (
          <Status variant="busy">{t("automation.missions.loadingReportContent")}</Status>
        ) : (
          <pre className="font-mono text-code wrap-anywhere whitespace-pre-wrap select-text">
            {content === null
              ? t("shared.media.fileCantShown")
              : content || t("automation.missions.emptyFile")}
          </pre>
        )}
      </Card>
    </Dialog>
  );
}
