/*
 * The bar at the top of the tests panel, with the buttons that fit the present state. Whether
 * testing is enabled, whether there are specs and whether a run is going on decide together what
 * is shown. Run, record and enable actions come from shared hooks, while the two run options are
 * read from and written to the settings directly.
 */
import { CircleDot, FlaskConical, Play, Square } from "lucide-react";
import { Badge } from "#ui/kit/badge.tsx";
import { Button, type ButtonProps } from "#ui/kit/button.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { runHint, useRecordTest, useRunTests, useSetTestingEnabled } from "./use-test-actions.ts";

interface TestsHeaderProps {
  appId: number;
  isEnabled: boolean;
  /**
   * Without specs there is nothing to run, so the run options and the Run all button stay away;
   * recording is still offered, as it can make the first one.
   */
  hasSpecs: boolean;
}

/**
 * An idle panel with specs offers disabling, both options, Record and Run all. Once a run starts,
 * Stop takes the place of the actions and the options stay visible but disabled.
 */
export function TestsHeader({ appId, isEnabled, hasSpecs }: TestsHeaderProps) {
  const { run, stop, isRunning, canRun } = useRunTests(appId);
  const testing = useSetTestingEnabled(appId);
  // Stop does not depend on this flag, so a run that is still going can be stopped even if testing
  // is no longer enabled.
  const isIdle = isEnabled && !isRunning;
  return (
    <header className="flex min-h-bar shrink-0 flex-wrap items-center justify-end gap-1 border-b py-1 pr-2 pl-3">
      <div className="mr-auto flex items-center gap-1.5">
        <FlaskConical className="text-2" />
        <h2 className="font-semibold">Tests</h2>
        <Badge>Experimental</Badge>
      </div>
      {isIdle && (
        <Button
          size="sm"
          variant="ghost"
          aria-label="Disable testing for this app"
          disabled={testing.isPending}
          onClick={() => testing.mutate(false)}
        >
          Disable testing
        </Button>
      )}
      {isEnabled && hasSpecs && (
        <>
          <RunOptionButton setting="testParallel" disabled={isRunning} />
          <RunOptionButton setting="testHeaded" disabled={isRunning} />
        </>
      )}
      {isIdle && (
        <RecordButton appId={appId} aria-label="Record a test in the preview">
          <CircleDot />
          Record
        </RecordButton>
      )}
      {isRunning && (
        <Button size="sm" aria-label="Stop running tests" onClick={stop}>
          <Square />
          Stop
        </Button>
      )}
      {isIdle && hasSpecs && (
        <Tooltip text={runHint}>
          <Button
            size="sm"
            variant="ink"
            aria-label="Run all tests"
            disabled={!canRun}
            onClick={() => run()}
          >
            <Play />
            Run all
          </Button>
        </Tooltip>
      )}
    </header>
  );
}

/**
 * The button stays focusable while disabled, so its hint can still be reached by keyboard. The
 * caller's props are spread last and therefore win over the size, the disabled state and the click
 * handler set here.
 */
export function RecordButton({ appId, ...props }: { appId: number } & ButtonProps) {
  const { hint, canRecord, record } = useRecordTest(appId);
  return (
    <Tooltip text={hint}>
      <Button size="sm" disabled={!canRecord} focusableWhenDisabled onClick={record} {...props} />
    </Tooltip>
  );
}

/**
 * The keys are the names of the settings themselves and are written back under the same name, so
 * an entry here must match a boolean setting.
 */
const runOptions = {
  testParallel: {
    on: { name: "Parallel", hint: "a file's tests run concurrently (faster, shared dev server)" },
    off: { name: "Serial", hint: "a file's tests run one at a time" },
  },
  testHeaded: {
    on: { name: "Headed", hint: "tests open a visible browser window" },
    off: { name: "Headless", hint: "tests run without a visible window" },
  },
};

/**
 * The button is named after the mode in force, not the one a click leads to; the label for screen
 * readers tells both.
 */
function RunOptionButton(props: { setting: keyof typeof runOptions; disabled: boolean }) {
  const { settings, updateSettings } = useSettings();
  // Settings that have not arrived yet count as off, so the button starts as "Serial" or
  // "Headless".
  const isOn = settings?.[props.setting] === true;
  const { on, off } = runOptions[props.setting];
  // With testParallel true, current is "Parallel" and other is "Serial": the label reads
  // "Parallel: Switch to serial mode" and a click stores false.
  const [current, other] = isOn ? [on, off] : [off, on];
  return (
    <Tooltip text={`${current.name}: ${current.hint}`}>
      <Button
        size="sm"
        variant="ghost"
        aria-label={`${current.name}: Switch to ${other.name.toLowerCase()} mode`}
        aria-pressed={isOn}
        disabled={props.disabled}
        className="aria-pressed:bg-press"
        onClick={() => void updateSettings({ [props.setting]: !isOn })}
      >
        {current.name}
      </Button>
    </Tooltip>
  );
}
