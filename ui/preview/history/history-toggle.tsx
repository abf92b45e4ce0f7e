/*
 * Shows how many versions the app has, and sends the version preview an event that opens or closes
 * the history pane.
 */
import { History } from "lucide-react";
import { maxListedVersions } from "#bridge/shared/git-ref.ts";
import { Button } from "#ui/kit/button.tsx";
import { originBranchOf } from "#ui/shared/versions/state.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { useVersions } from "#ui/base/data/use-versions.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Counts the app's versions, and opens and closes their history. */
export function HistoryToggle({ appId }: { appId: number }) {
  const { t } = useTranslator("chat");
  const { state, isPaneVisible, send } = useVersionPreview(appId);
  // The list is asked for the branch that the preview started from. With an old version checked
  // out, the current commit would leave out the newer ones: 2 instead of 3 in the history test.
  const { versions, loading } = useVersions(appId, originBranchOf(state));
  // A count equal to the list's limit gets a "+", since the history may go on beyond it.
  const count = versions.length;
  return (
    <Button
      variant="ghost"
      size="sm"
      aria-pressed={isPaneVisible}
      data-testid="version-history-button"
      className="@max-xs:hidden"
      onClick={() => send(isPaneVisible ? { type: "CLOSE" } : { type: "OPEN", appId })}
    >
      <History />
      {loading ? "..." : t("header.versionCount", { count })}
      {count === maxListedVersions && "+"}
    </Button>
  );
}
