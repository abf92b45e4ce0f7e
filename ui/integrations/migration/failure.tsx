/*
 * Shows the message of a failed migration in a danger banner, with a button that unfolds the
 * longer details beneath it.
 */
import { useState } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { OutputBox } from "../output-box.tsx";

export function MigrationFailure({ message, details }: { message: string; details?: string }) {
  const { t } = useTranslator("home");
  const [showsDetails, setShowsDetails] = useState(false);
  // The banner gets this button only when there are details that differ from the message, since
  // unfolding the same text twice would tell the user nothing.
  const toggle = (
    <Button size="sm" aria-expanded={showsDetails} onClick={() => setShowsDetails(!showsDetails)}>
      {t(
        showsDetails ? "integrations.migration.hideDetails" : "integrations.migration.showDetails",
      )}
    </Button>
  );
  return (
    <div className="flex flex-col gap-2">
      <Banner variant="danger" action={details && details !== message && toggle}>
        <p className="whitespace-pre-wrap select-text">{message}</p>
      </Banner>
      {showsDetails && details && <OutputBox>{details}</OutputBox>}
    </div>
  );
}
