/*
 * Renders the recorder state of the current app as a bar: progress during setup and shutdown, the
 * live step count and newest code during capture, and the review once there is a draft. The
 * toolbar reads the state from the store and passes it down, while the buttons call the
 * controller, whose updates come back through the same atom. Warnings appear below whichever row
 * is shown.
 */
import { useAtomValue } from "jotai";
import { CircleDot, Square, X } from "lucide-react";
import { maxRecordedActions } from "#bridge/shared/recorder/records.ts";
import { recordedActionStatement, unsureNote } from "#bridge/shared/recorder/statements.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { RecordingController } from "./controller.ts";
import { DraftReview } from "./draft-review.tsx";
import {
  currentRecorderStateAtom,
  type RecorderState,
  recordingProgressMessageAtom,
} from "./state.ts";
import { Statement } from "./statement.tsx";

interface RowProps {
  controller: RecordingController;
  state: RecorderState;
}

/** The bar above the preview from the start of a recording until its draft is saved or discarded. */
export function RecordingToolbar({ controller }: Pick<RowProps, "controller">) {
  const { t } = useTranslator("home");
  const state = useAtomValue(currentRecorderStateAtom);
  const { draft, phase, limitReached, warnings = [] } = state;
  const limit = t("tests.recording.limitReached", { limit: maxRecordedActions });
  // Warnings are stored untranslated and put into the user's language here. The limit is kept as a
  // flag and its text added last; with neither, the string is empty and no banner is drawn.
  const warning = [...warnings.map((text) => t(text)), ...(limitReached ? [limit] : [])].join(" ");
  // Applies only while there is no draft. The draft enters the state together with the phase
  // "reviewing", so "finishing" still shows the busy row.
  const Row = phase === "recording" ? RecordingRow : BusyRow;

  return (
    <section aria-label={t("tests.recording.testRecording")} className="shrink-0 border-b">
      {draft ? (
        <DraftReview
          controller={controller}
          draft={draft}
          view={state.reviewView ?? {}}
          isAwaiting={state.awaitingAssertions === true}
        />
      ) : (
        <div className="@container flex h-bar items-center gap-2 px-2">
          <Row controller={controller} state={state} />
        </div>
      )}
      {warning && (
        <Banner variant="warn" className="mx-2 mb-2">
          {warning}
        </Banner>
      )}
    </section>
  );
}

/**
 * The two ways out differ: the cross gives up the steps, the stop button turns them into a draft.
 */
function RecordingRow({ controller, state: { actions, isolation, authMode } }: RowProps) {
  const { t } = useTranslator("home");
  // Undefined until the first step is stored, as after a start at "/"; a hint then takes the place
  // of the code.
  const latest = actions.at(-1);
  const code = latest && recordedActionStatement(latest);
  // The signed-out badge needs an isolation mode other than "none", so a plain recording without
  // sign-in does not show it, while one whose sign-in failed under isolation does. In a narrow bar
  // the newest code is hidden from view but remains in the status region for screen readers.
  return (
    <>
      <IconButton
        label={t("tests.recording.cancelRecording")}
        onClick={() => void controller.cancel()}
      >
        <X />
      </IconButton>
      <span className="flex items-center gap-1.5 font-medium">
        <CircleDot className="text-danger" />
        {t("tests.recording.recording")}
      </span>
      <span className="mr-auto shrink-0 text-small text-3">
        {t("tests.recording.stepCount", { count: actions.length })}
      </span>
      {isolation?.mode !== "none" && authMode === "none" && (
        <Badge variant="warn">{t("tests.recording.signedOut")}</Badge>
      )}
      <p
        role="status"
        className="min-w-0 flex-1 truncate border-l border-line-2 pl-2 @max-md:sr-only"
      >
        <span className="sr-only">{t("tests.recording.latestGeneratedTestCode")}</span>
        {code ? (
          <code className="font-mono text-code">
            {/* At the end, it would be cut off. */}
            {code.endsWith(unsureNote) && <span className="text-warn">{unsureNote} </span>}
            <Statement code={code.replace(unsureNote, "")} />
          </code>
        ) : (
          <span className="text-small text-3 italic">
            {t("tests.recording.interactWithAppGenerated")}
          </span>
        )}
      </p>
      <Button size="sm" variant="ink" onClick={() => void controller.stopAndReview()}>
        <Square />
        {t("tests.recording.stop")}
      </Button>
    </>
  );
}

function BusyRow({ controller, state: { phase } }: RowProps) {
  const { t } = useTranslator("home");
  const message = useAtomValue(recordingProgressMessageAtom);
  // Cancel is offered only while the session is being set up. In the phases "finishing" and
  // "stopping" it has already been ended, and `cancel` would return without doing anything.
  return (
    <>
      <Spinner className="mx-2" />
      <span className="min-w-0 flex-1 truncate text-2">{t(message)}</span>
      {(phase === "starting" || phase === "authenticating") && (
        <Button size="sm" variant="ghost" onClick={() => void controller.cancel()}>
          {t("common:cancel")}
        </Button>
      )}
    </>
  );
}
