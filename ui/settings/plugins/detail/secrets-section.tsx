/*
 * Shows the secrets of one server in a `KeyValueListEditor` and connects it to the bridge. The
 * transport decides which of two descriptions applies, and that one supplies the title, the texts
 * and the server fields to use. A value is revealed when its row is opened, and a save sends the
 * whole record through `updateServer`.
 */
import type { McpServer } from "#bridge/contracts/mcp.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { PageSection } from "#ui/kit/page.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { usePluginMutations } from "../data/use-plugin-mutations.ts";
import { KeyringUnavailableWarning } from "../plugin-parts.tsx";
import { environmentTexts, headerTexts, KeyValueListEditor } from "./key-value-list-editor.tsx";

/**
 * `field` names the property to show, to reveal and to patch; `as const` keeps it literal so that
 * it can index the server.
 */
const environment = {
  title: phrase("settings:plugins.environmentVariables"),
  field: "envJson",
  unreadable: "envUnreadable",
  texts: environmentTexts,
} as const;
const headers = {
  title: phrase("settings:plugins.headers"),
  field: "headersJson",
  unreadable: "headersUnreadable",
  texts: headerTexts,
} as const;

/** The environment of a local server, or the headers for a remote one. */
export function SecretsSection({ server }: { server: McpServer }) {
  const { updateServer } = usePluginMutations();
  const { t } = useTranslator();
  const isLocal = server.transport === "stdio";
  // `revealValues` answers for the whole field, from which one key is taken; a key that is no
  // longer there reads as empty.
  const { title, field, unreadable, texts } = isLocal ? environment : headers;
  // Unreadable values also disable the editor, because saving a single row would send the whole
  // record.
  return (
    <PageSection title={t(title)}>
      <div className="mt-3 flex flex-col gap-2 empty:hidden">
        <KeyringUnavailableWarning />
        {server[unreadable] && <UndecryptableValuesNotice />}
      </div>
      <KeyValueListEditor
        record={server[field]}
        readValue={async (key) =>
          (await ipcClient.mcp.revealValues({ serverId: server.id, field }))[key] ?? ""
        }
        texts={texts}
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
  const { t } = useTranslator("settings");
  return (
    <Banner variant="danger" title={t("plugins.savedValuesCantRead")}>
      {t("plugins.valuesStoredEncryptedCould")}
    </Banner>
  );
}
