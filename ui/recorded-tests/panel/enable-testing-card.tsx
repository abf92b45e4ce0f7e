/*
 * Offers to switch testing on for an app and says what test runs would do to its data. The caller
 * passes the kind of protection, which selects both the note and the look of the banner, and the
 * button then turns testing on through a mutation.
 */
import { FlaskConical } from "lucide-react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { useSetTestingEnabled } from "./use-test-actions.ts";

/**
 * Passed as a value into two of the notes below. It must stay above them, because they are built
 * as soon as the module loads.
 */
const backupAdvice = phrase("home:tests.panel.weStronglyRecommendEnabling");

/**
 * The keys also make up the DataProtection type, so a new kind of protection starts with a note
 * here. Its banner is a warning unless the component is told otherwise, as it is for
 * "neon-branch".
 */
const dataNotes = {
  "neon-branch": phrase("home:tests.panel.testsRunAgainstTemporary"),
  "supabase-test-user": phrase("home:tests.panel.testsRunAsIsolated", { backupAdvice }),
  "unisolated-database": phrase("home:tests.panel.morvintStudioCantIsolate"),
  "unknown-backend": phrase("home:tests.panel.testsCanCreateUpdate", { backupAdvice }),
};

/** What an app's tests would do to its data. */
export type DataProtection = keyof typeof dataNotes;

export function EnableTestingCard(props: { appId: number; protection: DataProtection }) {
  const { t } = useTranslator("home");
  const testing = useSetTestingEnabled(props.appId);
  return (
    <div className="m-auto flex max-w-lg flex-col items-center gap-4 p-4">
      <EmptyState icon={<FlaskConical />} title={t("tests.panel.enableTestingApp")} className="p-0">
        {t("tests.panel.letMorvintStudioWrite")}
      </EmptyState>
      <Banner variant={props.protection === "neon-branch" ? "info" : "warn"}>
        {t(dataNotes[props.protection])}
      </Banner>
      <Button variant="ink" busy={testing.isPending} onClick={() => testing.mutate(true)}>
        {t("tests.panel.enableTestingApp")}
      </Button>
    </div>
  );
}
