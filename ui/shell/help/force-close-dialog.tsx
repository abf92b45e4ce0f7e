/*
 * Listens on forceCloseBus and, when a forced close is reported, opens a dialog with the last
 * known figures. The event has two optional parts: performance data, which LastKnownState lays out
 * in one or two columns, and the chat that was active, which can be handed on for upload. That
 * handover goes through helpDialogAtom: writing the chat's id there opens the help dialog, which
 * then loads the session for review.
 */
import { useSetAtom } from "jotai";
import { TriangleAlert, Upload } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import type { ForceCloseDetectedMessage } from "#bridge/contracts/system.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { forceCloseBus } from "#ui/base/services/shell-events.ts";
import { helpDialogAtom } from "./state.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { helpServices } from "#ui/base/help-services.ts";

/** Tells the user that the application did not end properly, and offers to look into it. */
export function ForceCloseDialog() {
  const { t } = useTranslator(["home", "common"]);
  const [event, setEvent] = useState<ForceCloseDetectedMessage | null>(null);
  // Kept apart from the event, so that closing the dialog leaves its content in place and a later
  // event opens it again.
  const [isOpen, setOpen] = useState(false);
  const setHelp = useSetAtom(helpDialogAtom);
  // Subscribes once for the life of the component; what subscribe returns goes back to React as
  // the cleanup.
  useEffect(
    () =>
      forceCloseBus.subscribe((detected) => {
        setEvent(detected);
        setOpen(true);
      }),
    [],
  );
  // Nothing is drawn until the first event. The hooks have to stay above this return, since React
  // needs them in the same order on each render.
  if (!event) return null;

  const { performanceData, activeChatId } = event;
  const uploadSession = () => {
    setOpen(false);
    setHelp({ open: true, uploadChatId: activeChatId });
  };
  return (
    <Dialog
      open={isOpen}
      onOpenChange={setOpen}
      title={
        <span className="flex items-center gap-2">
          <TriangleAlert className="text-warn" />
          {t("home:forceCloseDetected")}
        </span>
      }
      description={t("home:forceCloseDescription")}
      footer={
        <>
          {activeChatId !== undefined && helpServices.logUpload && (
            <Button onClick={uploadSession}>
              <Upload />
              {t("home:help.uploadChatSession")}
            </Button>
          )}
          <Button variant="ink" onClick={() => setOpen(false)}>
            {t("common:ok")}
          </Button>
        </>
      }
    >
      <Card variant="sunken" className="px-3 py-2">
        {performanceData ? <LastKnownState {...performanceData} /> : t("home:noDiagnosticData")}
      </Card>
    </Dialog>
  );
}

type PerformanceData = NonNullable<ForceCloseDetectedMessage["performanceData"]>;

function LastKnownState(data: PerformanceData) {
  const { t, format } = useTranslator("home");
  const { cpuUsagePercent, systemMemoryUsageMB, systemMemoryTotalMB, systemCpuPercent } = data;
  // The second column appears when the system's memory use or processor load is known; a figure of
  // 0 counts as known, since the tests are against undefined.
  const hasSystemFigures = systemMemoryUsageMB !== undefined || systemCpuPercent !== undefined;
  // Needs both halves: 8000 used of 16000 reads as 8000 / 16000 MB, and with either one missing
  // this is false and its row is left out.
  const systemMemory =
    systemMemoryUsageMB !== undefined &&
    systemMemoryTotalMB !== undefined &&
    `${systemMemoryUsageMB} / ${systemMemoryTotalMB} MB`;
  return (
    <>
      <p className="font-semibold">{t("lastKnownState", { date: format.date(data.timestamp) })}</p>
      <div className="mt-2 grid grid-cols-2 gap-4">
        <Figures title={t("processMetrics")}>
          <Figure label={t("memory")} value={`${data.memoryUsageMB} MB`} />
          {cpuUsagePercent !== undefined && (
            <Figure label={t("cpu")} value={`${cpuUsagePercent}%`} />
          )}
        </Figures>
        {hasSystemFigures && (
          <Figures title={t("systemMetrics")}>
            {systemMemory && <Figure label={t("memory")} value={systemMemory} />}
            {systemCpuPercent !== undefined && (
              <Figure label={t("cpu")} value={`${systemCpuPercent}%`} />
            )}
          </Figures>
        )}
      </div>
    </>
  );
}

const Figures = ({ title, children }: { title: string; children: ReactNode }) => (
  <div className="flex flex-col gap-1">
    <div className="text-small text-2">{title}</div>
    <dl className="contents">{children}</dl>
  </div>
);

const Figure = ({ label, value }: { label: string; value: string }) => (
  <div className="flex justify-between gap-2">
    <dt className="text-2">{label}</dt>
    <dd className="font-mono text-code">{value}</dd>
  </div>
);
