/*
 * Runs an app's type check on a click; the report reaches other components through the shared
 * query.
 */
import { useMutation } from "@tanstack/react-query";
import { RefreshCw } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { useCheckProblems } from "./use-check-problems.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface RecheckProblemsButtonProps {
  appId: number;
  onBeforeRecheck?(): void;
}

export function RecheckProblemsButton({ appId, onBeforeRecheck }: RecheckProblemsButtonProps) {
  const { t } = useTranslator("home");
  const { isChecking, checkProblems } = useCheckProblems(appId);
  const recheck = useMutation({
    // `refetch` does not reject by default, so without this option a failed check would count as a
    // success.
    mutationFn: () => checkProblems({ throwOnError: true }),
    onMutate: () => onBeforeRecheck?.(),
    meta: { showErrorToast: true },
  });
  // `isChecking` is true only while there is no report yet; `isPending` covers later checks
  // started here.
  const isBusy = isChecking || recheck.isPending;
  return (
    <Button size="sm" busy={isBusy} data-testid="recheck-button" onClick={() => recheck.mutate()}>
      {!isBusy && <RefreshCw />}
      {t(isBusy ? "preview.problems_panel.checkingProblems" : "preview.problems_panel.runChecks")}
    </Button>
  );
}
