/*
 * Draws the bar above the tests of an app, with buttons that depend on whether testing is enabled,
 * whether a run is going on and whether there are any specs. Running, recording and switching
 * testing off are left to hooks; the bar combines their state into what is shown. The two run
 * options are toggles stored in the user's settings, and their texts come from one table.
 * RecordButton is exported, so that it can be placed elsewhere with the same hint and conditions.
 */
import { CircleDot, FlaskConical, Play, Square } from "lucide-react";
import { Badge } from "#ui/kit/badge.tsx";
import { Button, type ButtonProps } from "#ui/kit/button.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { runHint, useRecordTest, useRunTests, useSetTestingEnabled } from "./use-test-actions.ts";

interface TestsHeaderProps {
  appId: number;
  isEnabled: boolean;
  /**
   * Without specs there is nothing to run, so the run options and the run button are left out,
   * while recording stays possible.
   */
  hasSpecs: boolean;
}

export function TestsHeader({ appId, isEnabled, hasSpecs }: TestsHeaderProps) {
  const { t } = useTranslator("home");
  // The run button wraps run in an arrow function, so that the click event isn't taken for its
  // first argument.
  const { run, stop, isRunning, canRun } = useRunTests(appId);
  const testing = useSetTestingEnabled(appId);
  // Disabling, recording and running all are offered just in this state. The stop button depends
  // on isRunning alone, so a run can still be stopped when testing is no longer enabled.
  const isIdle = isEnabled && !isRunning;
  return (
    <header className="flex min-h-bar shrink-0 flex-wrap items-center justify-end gap-1 border-b py-1 pr-2 pl-3">
      <div className="mr-auto flex items-center gap-1.5">
        <FlaskConical className="text-2" />
        <h2 className="font-semibold">{t("tests.panel.tests")}</h2>
        <Badge>{t("tests.panel.experimental")}</Badge>
      </div>
      {isIdle && (
        <Button
          size="sm"
          variant="ghost"
          aria-label={t("tests.panel.disableTestingApp")}
          disabled={testing.isPending}
          onClick={() => testing.mutate(false)}
        >
          {t("tests.panel.disableTesting")}
        </Button>
      )}
      {isEnabled && hasSpecs && (
        <>
          <RunOptionButton setting="testParallel" disabled={isRunning} />
          <RunOptionButton setting="testHeaded" disabled={isRunning} />
        </>
      )}
      {isIdle && (
        <RecordButton appId={appId} aria-label={t("tests.panel.recordTestInPreview")}>
          <CircleDot />
          {t("tests.panel.record")}
        </RecordButton>
      )}
      {isRunning && (
        <Button size="sm" aria-label={t("tests.panel.stopRunningTests")} onClick={stop}>
          <Square />
          {t("tests.panel.stop")}
        </Button>
      )}
      {isIdle && hasSpecs && (
        <Tooltip text={t(runHint)}>
          <Button
            size="sm"
            variant="ink"
            aria-label={t("tests.panel.runAllTests")}
            disabled={!canRun}
            onClick={() => run()}
          >
            <Play />
            {t("tests.panel.runAll")}
          </Button>
        </Tooltip>
      )}
    </header>
  );
}

/**
 * The caller's props are spread last, so they add the label and content and would also replace the
 * size, the disabled state or the click handler given here.
 */
export function RecordButton({ appId, ...props }: { appId: number } & ButtonProps) {
  // The hint sits on a tooltip around the button, so it is passed on whether or not recording is
  // possible.
  const { hint, canRecord, record } = useRecordTest(appId);
  return (
    <Tooltip text={hint}>
      <Button size="sm" disabled={!canRecord} onClick={record} {...props} />
    </Tooltip>
  );
}

/**
 * The keys are the names of the settings they switch, and RunOptionButton takes its allowed values
 * from them. Each side of an option has a name for the button, a form that fits inside the
 * sentence of the accessible label, and a hint for the tooltip.
 */
const runOptions = {
  testParallel: {
    on: {
      name: phrase("home:tests.panel.parallel"),
      inSentence: phrase("home:tests.panel.parallelMode"),
      hint: phrase("home:tests.panel.filesTestsRunConcurrently"),
    },
    off: {
      name: phrase("home:tests.panel.serial"),
      inSentence: phrase("home:tests.panel.serialMode"),
      hint: phrase("home:tests.panel.filesTestsRunOne"),
    },
  },
  testHeaded: {
    on: {
      name: phrase("home:tests.panel.headed"),
      inSentence: phrase("home:tests.panel.headedMode"),
      hint: phrase("home:tests.panel.testsOpenVisibleBrowser"),
    },
    off: {
      name: phrase("home:tests.panel.headless"),
      inSentence: phrase("home:tests.panel.headlessMode"),
      hint: phrase("home:tests.panel.testsRunWithoutVisible"),
    },
  },
};

/**
 * Shows the mode in force, not the one that a click leads to; the accessible label names both.
 * Disabled during a run.
 */
function RunOptionButton(props: { setting: keyof typeof runOptions; disabled: boolean }) {
  const { t } = useTranslator("home");
  const { settings, updateSettings } = useSettings();
  // Settings that haven't loaded yet or lack the key count as off, which reads as serial and
  // headless.
  const isOn = settings?.[props.setting] === true;
  const { on, off } = runOptions[props.setting];
  // With testParallel off, current is the serial side and other the parallel one, and a click
  // stores testParallel as true.
  const [current, other] = isOn ? [on, off] : [off, on];
  return (
    <Tooltip text={`${t(current.name)}: ${t(current.hint)}`}>
      <Button
        size="sm"
        variant="ghost"
        aria-label={t("tests.panel.switchMode", {
          current: current.name,
          other: other.inSentence,
        })}
        aria-pressed={isOn}
        disabled={props.disabled}
        className="aria-pressed:bg-press"
        onClick={() => void updateSettings({ [props.setting]: !isOn })}
      >
        {t(current.name)}
      </Button>
    </Tooltip>
  );
}
