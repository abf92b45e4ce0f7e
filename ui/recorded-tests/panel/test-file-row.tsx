/*
 * Renders one spec file as an expandable row with a nested row for each of its tests, from which
 * the user can run, open or fix them or delete the file. Both levels read the same run-state atom
 * and draw themselves through TestRow; the file row's actions name just the file, and the test row
 * adds its title or line. Fix requests go up through onFix, while runs and deletions go through
 * shared hooks whose state updates come back through the atom.
 */
import { useAtomValue } from "jotai";
import { Trash2 } from "lucide-react";
import { useState } from "react";
import type { TestCaseListing, TestSpecListing } from "#bridge/contracts/tests.ts";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { currentTestRunStateAtom } from "../run-state/atoms.ts";
import { fileStatus, findTestResult, testStatus } from "../run-state/run-state.ts";
import { useOpenSpec } from "../use-open-spec.ts";
import { TestFailureDetails } from "./failure-details.tsx";
import type { FailedTest } from "./fix-prompt.ts";
import { needsFix, TestRow } from "./test-row.tsx";
import { useDeleteTest, useRunTests } from "./use-test-actions.ts";

interface TestFileRowProps {
  appId: number;
  spec: TestSpecListing;
  onFix(test: FailedTest): void;
}

export function TestFileRow(props: TestFileRowProps) {
  const { t } = useTranslator("home");
  const { appId, spec, onFix } = props;
  const { file, tests } = spec;
  const state = useAtomValue(currentTestRunStateAtom);
  const { run, canRun } = useRunTests(appId);
  const openSpec = useOpenSpec();
  const name = fileNameOf(file);
  const status = fileStatus(state, file);
  const result = state.results.get(file);

  // The row opens by itself when its test fails, and the user may close it again.
  const [isOpen, setOpen] = useState(needsFix(status));
  // The last status rendered, kept to notice a change during rendering. A row that the user closed
  // stays closed while the status stands; if it goes from failed to running and back to failed,
  // the row opens again.
  const [shownStatus, setShownStatus] = useState(status);
  if (status !== shownStatus) {
    setShownStatus(status);
    if (needsFix(status)) setOpen(true);
  }

  const toggle = {
    label: t("tests.panel.toggleTestsIn", { name }),
    isOpen,
    onClick: () => setOpen(!isOpen),
  };
  return (
    <li>
      <TestRow
        name={name}
        tooltip={file}
        status={status}
        detail={tests.length > 0 ? t("tests.panel.testCount", { count: tests.length }) : undefined}
        durationMs={result?.durationMs}
        toggle={tests.length > 0 ? toggle : undefined}
        fix={{
          label: t("tests.panel.askAiFixTests", { name }),
          // The file comes after the spread, so it wins over a file in the result. Without a
          // result the spread adds nothing and the request carries just the file.
          onClick: () => onFix({ ...result, file }),
        }}
        run={{
          label: t("tests.panel.runAllTestsIn", { name }),
          disabled: !canRun,
          onClick: () => run({ testFile: file }),
        }}
        open={{ label: t("tests.panel.openInCodeEditor", { name }), onClick: () => openSpec(file) }}
      >
        <DeleteTestFileButton appId={appId} spec={spec} />
      </TestRow>
      {isOpen && (
        <ul className="ml-4 border-l pl-1">
          {tests.map((test) => (
            <TestCaseRow key={`${test.line}:${test.title}`} {...props} test={test} />
          ))}
        </ul>
      )}
    </li>
  );
}

function TestCaseRow({ appId, spec, test, onFix }: TestFileRowProps & { test: TestCaseListing }) {
  const { t } = useTranslator("home");
  const { file, tests } = spec;
  const { title, line } = test;
  const state = useAtomValue(currentTestRunStateAtom);
  const { run, canRun } = useRunTests(appId);
  const openSpec = useOpenSpec();
  // Unlike the file row, a test's details start closed, even after a failure.
  const [isOpen, setOpen] = useState(false);
  const status = testStatus(state, spec, test);
  const result = findTestResult(state.results.get(file), test, tests);
  // Details need a status that calls for a fix, plus an error text or a screenshot. When the
  // status moves on, as in a rerun, they vanish, but isOpen is kept, so they show again at once if
  // the test fails anew.
  const failure =
    needsFix(status) && (result?.error || result?.screenshotPath) ? result : undefined;

  return (
    <li>
      <TestRow
        name={title}
        tooltip={title}
        status={status}
        durationMs={result?.durationMs}
        toggle={
          failure && {
            label: t("tests.panel.toggleDetails"),
            isOpen,
            onClick: () => setOpen(!isOpen),
          }
        }
        fix={{
          label: t("tests.panel.askAiFixTest", { title }),
          onClick: () => onFix({ ...result, file, title }),
        }}
        run={{
          label: t("tests.panel.runTest", { title }),
          disabled: !canRun,
          // The test is named to the runner by its line, not its title.
          onClick: () => run({ testFile: file, testLine: line }),
        }}
        open={{
          label: t("tests.panel.openTestInCode", { title }),
          onClick: () => openSpec(file, line),
        }}
      />
      {failure && isOpen && <TestFailureDetails appId={appId} failure={failure} />}
    </li>
  );
}

function DeleteTestFileButton({ appId, spec: { file, tests } }: Omit<TestFileRowProps, "onFix">) {
  const { t } = useTranslator("home");
  const { isRunning } = useRunTests(appId);
  const deletion = useDeleteTest(appId);
  const [isAsking, setAsking] = useState(false);
  // Closes an open dialog as soon as a run starts, since the button that opens it is disabled then
  // too. The dialog does not come back when the run ends.
  if (isAsking && isRunning) setAsking(false);
  const name = fileNameOf(file);

  return (
    <>
      <IconButton
        size="sm"
        label={
          isRunning
            ? t("tests.panel.cantDeleteTestFile")
            : t("tests.panel.deleteTestFile", { name })
        }
        disabled={isRunning || deletion.isPending}
        onClick={() => setAsking(true)}
      >
        <Trash2 />
      </IconButton>
      <ConfirmDialog
        isOpen={isAsking}
        title={t("tests.panel.delete", { name })}
        message={[
          tests.length > 0
            ? t("tests.panel.deletesTests", { count: tests.length })
            : t("tests.panel.deletesFile"),
          t("tests.panel.restorable"),
        ].join(" ")}
        confirmText={t("common:delete")}
        onCancel={() => setAsking(false)}
        onConfirm={() => {
          // Fires without waiting, so the dialog closes at once. The outcome shows as a toast from
          // useDeleteTest, and the trash button stays disabled while the deletion is pending.
          deletion.mutate(file);
          setAsking(false);
        }}
      />
    </>
  );
}
