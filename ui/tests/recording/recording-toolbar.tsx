/*
 * The bar that accompanies a test recording through its phases. It reads the shared recorder state
 * and shows the review once there is a draft, the live row while recording, and a progress row
 * otherwise. Clicks go to the controller, and what they change comes back through the atoms, so
 * nothing is stored here. Warnings are placed below whichever view is shown and therefore carry
 * over into the review.
 */
import { useAtomValue } from "jotai";
import { CircleDot, Square, X } from "lucide-react";
import { countOf } from "#bridge/shared/count-of.ts";
import { maxRecordedActions } from "#bridge/shared/recorder/records.ts";
import { recordedActionStatement } from "#bridge/shared/recorder/statements.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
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
  const state = useAtomValue(currentRecorderStateAtom);
  // The draft is tested before the phase, so once it exists the review is shown whatever the phase
  // says.
  const { draft, phase, limitReached, warnings = [] } = state;
  const limit = `This recording reached the ${maxRecordedActions.toLocaleString()}-action limit — anything after that wasn't captured.`;
  // One banner holds everything: the recorder's warnings first, then the limit. With neither, the
  // text is empty and no banner is drawn.
  const warning = [...warnings, ...(limitReached ? [limit] : [])].join(" ");
  // A capitalised variable, since JSX would take a lower-case name for an HTML element. The two
  // rows are different components, so a change between them mounts the new one afresh.
  const Row = phase === "recording" ? RecordingRow : BusyRow;

  return (
    <section aria-label="Test recording" className="shrink-0 border-b">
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
 * Cancel and Stop differ: the first gives the recording up, the second leads on to the review. The
 * "signed out" badge needs an authMode of "none" and is left out if the isolation mode is "none";
 * with no isolation set yet it can still appear.
 */
function RecordingRow({ controller, state: { actions, isolation, authMode } }: RowProps) {
  // Undefined until the first action, when the row invites the user to interact instead of showing
  // code. Just the newest action is turned into a statement here, while the step count covers the
  // whole list.
  const latest = actions.at(-1);
  return (
    <>
      <IconButton label="Cancel recording" onClick={() => void controller.cancel()}>
        <X />
      </IconButton>
      <span className="flex items-center gap-1.5 font-medium">
        <CircleDot className="text-danger" />
        Recording
      </span>
      <span className="mr-auto shrink-0 text-small text-3">{countOf(actions.length, "step")}</span>
      {isolation?.mode !== "none" && authMode === "none" && (
        <Badge variant="warn">signed out</Badge>
      )}
      <p
        role="status"
        className="min-w-0 flex-1 truncate border-l border-line-2 pl-2 @max-md:sr-only"
      >
        <span className="sr-only">Latest generated test code:</span>
        {latest ? (
          <code className="font-mono text-code">
            <Statement code={recordedActionStatement(latest)} />
          </code>
        ) : (
          <span className="text-small text-3 italic">
            Interact with your app — the generated test code shows up here.
          </span>
        )}
      </p>
      <Button size="sm" variant="ink" onClick={() => void controller.stopAndReview()}>
        <Square />
        Stop
      </Button>
    </>
  );
}

/**
 * Serves the phases without a draft other than "recording". Cancel is offered while starting or
 * authenticating; in later phases, such as after Stop, the row shows progress alone.
 */
function BusyRow({ controller, state: { phase } }: RowProps) {
  const message = useAtomValue(recordingProgressMessageAtom);
  return (
    <>
      <Spinner className="mx-2" />
      <span className="min-w-0 flex-1 truncate text-2">{message}</span>
      {(phase === "starting" || phase === "authenticating") && (
        <Button size="sm" variant="ghost" onClick={() => void controller.cancel()}>
          Cancel
        </Button>
      )}
    </>
  );
}
