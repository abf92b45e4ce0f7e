import type { McpServer } from "#bridge/contracts/mcp.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { PageSection } from "#ui/kit/page.tsx";
import { usePluginMutations } from "../data/use-plugin-mutations.ts";
import { KeyringUnavailableWarning } from "../plugin-parts.tsx";
import { KeyValueListEditor } from "./key-value-list-editor.tsx";

const environment = {
  itemLabel: "Environment Variable",
  field: "envJson",
  unreadable: "envUnreadable",
} as const;
const headers = {
  itemLabel: "Header",
  field: "headersJson",
  unreadable: "headersUnreadable",
} as const;

/** The environment of a local server, or the headers for a remote one. */
export function SecretsSection({ server }: { server: McpServer }) {
  const { updateServer } = usePluginMutations();
  const { itemLabel, field, unreadable } = server.transport === "stdio" ? environment : headers;
  return (
    <PageSection title={`${itemLabel}s`}>
      <div className="mt-3 flex flex-col gap-2 empty:hidden">
        <KeyringUnavailableWarning />
        {server[unreadable] && <UndecryptableValuesNotice />}
      </div>
      <KeyValueListEditor
        record={server[field]}
        readValue={async (key) =>
          (await ipcClient.mcp.revealValues({ serverId: server.id, field }))[key] ?? ""
        }
        itemLabel={itemLabel}
        disabled={!server.enabled || server[unreadable]}
        isSaving={updateServer.isPending}
        onSave={(record, onSuccess) =>
          updateServer.mutate({ id: server.id, [field]: record }, { onSuccess })
        }
      />
    </PageSection>
  );
}

export function UndecryptableValuesNotice() {
  return (
    <Banner variant="danger" title="Saved values can't be read">
      These values are stored encrypted and could not be decrypted, usually because the OS keyring
      is unavailable. Editing is disabled so the saved values aren't overwritten. Restore the
      keyring and reopen this page, or delete and re-add the plugin to enter them again.
    </Banner>
  );
}
