/*
 * Runs an app's migration-creating command over IPC and shows what came of it. A single mutation
 * drives the panel: its pending state changes the button, its end raises a toast, and its output
 * or error fills the box below. On success the app's list of versions is marked stale.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import { ArrowUpRight, FilePlus } from "lucide-react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { helpServices } from "#ui/base/help-services.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { OutputBox } from "../output-box.tsx";
import { IntegrationCard } from "../integration-card.tsx";

/** For apps of the Quayside templates, which carry a migration command of their own. */
export function TemplateDatabaseMigrationPanel({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const generate = useMutation({
    mutationFn: () => ipcClient.misc.quaysideMigrateCreate({ appId }),
    onSuccess() {
      showSuccess(t("integrations.migration.databaseMigrationFileGenerated"));
      // Makes the version lists in view load again after the command has run. The promise is
      // dropped on purpose: if it were returned, the mutation would stay pending, and the button
      // busy, until that reload ended.
      void queryClient.invalidateQueries({ queryKey: queryKeys.versions.list({ appId }) });
    },
    onError: (error) => showError(error.message),
  });
  // An error takes the place of the output, and its message thus stays readable here after the
  // toast has gone. Before the first run and during each run both are undefined, so the box is
  // hidden, as it also is when the command prints nothing.
  const output = generate.error
    ? t("integrations.migration.error", { message: generate.error.message })
    : generate.data?.output;
  // The docs button depends on this address being set. A path that begins with a slash is appended
  // to it.
  const { documentation } = helpServices;

  return (
    <IntegrationCard
      title={t("integrations.migration.quaysideDatabaseMigration")}
      description={t("integrations.migration.generateNewDatabaseMigration")}
    >
      <div className="flex flex-wrap items-center gap-2">
        <Button variant="ink" busy={generate.isPending} onClick={() => generate.mutate()}>
          {!generate.isPending && <FilePlus />}
          {generate.isPending
            ? t("integrations.migration.generating")
            : t("integrations.migration.generateDatabaseMigration")}
        </Button>
        {documentation && (
          <Button
            onClick={() =>
              openExternalUrl(`${documentation}/templates/quayside#create-a-database-migration`)
            }
          >
            {t("integrations.migration.docs")}
            <ArrowUpRight />
          </Button>
        )}
      </div>
      {output && (
        <div>
          <h3 className="mb-1 text-small font-medium text-3">
            {t("integrations.migration.commandOutput")}
          </h3>
          <OutputBox>{output}</OutputBox>
        </div>
      )}
    </IntegrationCard>
  );
}
