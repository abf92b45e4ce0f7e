import { useMutation, useQueryClient } from "@tanstack/react-query";
import { ArrowUpRight, FilePlus } from "lucide-react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { helpServices } from "#ui/base/help-services.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { OutputBox } from "../output-box.tsx";
import { IntegrationCard } from "../integration-card.tsx";

/** For apps of the Quayside templates, which carry a migration command of their own. */
export function TemplateDatabaseMigrationPanel({ appId }: { appId: number }) {
  const queryClient = useQueryClient();
  const generate = useMutation({
    mutationFn: () => ipcClient.misc.quaysideMigrateCreate({ appId }),
    onSuccess() {
      showSuccess("Database migration file generated and committed successfully!");
      void queryClient.invalidateQueries({ queryKey: queryKeys.versions.list({ appId }) });
    },
    onError: (error) => showError(error.message),
  });
  const output = generate.error ? `Error: ${generate.error.message}` : generate.data?.output;
  const { documentation } = helpServices;

  return (
    <IntegrationCard
      title="Quayside Database Migration"
      description="Generate a new database migration file for your Quayside app."
    >
      <div className="flex flex-wrap items-center gap-2">
        <Button variant="ink" busy={generate.isPending} onClick={() => generate.mutate()}>
          {!generate.isPending && <FilePlus />}
          {generate.isPending ? "Generating..." : "Generate database migration"}
        </Button>
        {documentation && (
          <Button
            onClick={() =>
              openExternalUrl(`${documentation}/templates/quayside#create-a-database-migration`)
            }
          >
            Docs
            <ArrowUpRight />
          </Button>
        )}
      </div>
      {output && (
        <div>
          <h3 className="mb-1 text-small font-medium text-3">Command Output:</h3>
          <OutputBox>{output}</OutputBox>
        </div>
      )}
    </IntegrationCard>
  );
}
