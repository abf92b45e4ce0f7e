/*
 * Lays out a session debug bundle as a column of collapsible sections, so that it can be read
 * before it goes out. Texts such as the chat, the codebase and the logs reach DetailsSection as
 * children, while structured records go in through data and come out as indented JSON. The
 * component holds no state and sends nothing itself; HelpScreens loads the bundle, renders it here
 * and uploads it.
 */
import type { SessionDebugBundle } from "#bridge/contracts/debug-bundle.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { DetailsSection } from "./details-section.tsx";

/** Everything that an upload would send, for the user to look through. */
export function BundleReview({ bundle }: { bundle: SessionDebugBundle }) {
  const { t } = useTranslator("home");
  const { system } = bundle;
  // Updater logs and memory diagnostics get no section when their value is falsy, so an empty
  // updater log leaves no empty box. The system lines are joined with line breaks, which show
  // because DetailsSection keeps white space.
  return (
    <>
      <DetailsSection title={t("help.chatMessages")} mono={false}>
        {bundle.chat.messages.map(({ id, role, content }) => (
          <p key={id} className="mb-2 last:mb-0">
            <b className="font-semibold">
              {role === "user" ? t("shell.help.you") : t("shell.help.assistant")}
            </b>{" "}
            {content}
          </p>
        ))}
      </DetailsSection>
      <DetailsSection title={t("help.codebaseSnapshot")}>{bundle.codebase}</DetailsSection>
      <DetailsSection title={t("help.logs")}>{bundle.logs}</DetailsSection>
      {bundle.updaterLogs && (
        <DetailsSection title={t("shell.help.autoUpdaterLogs")}>
          {bundle.updaterLogs}
        </DetailsSection>
      )}
      <DetailsSection title={t("help.systemInformation")} mono={false}>
        {[
          t("shell.help.morvintStudioVersion", {
            velkrinStudioVersion: system.velkrinStudioVersion,
          }),
          t("shell.help.platform", { platform: system.platform }),
          t("shell.help.architecture", { architecture: system.architecture }),
          t("shell.help.nodeVersion", {
            version: system.nodeVersion || t("shell.help.notAvailable"),
          }),
        ].join("\n")}
      </DetailsSection>
      <DetailsSection title={t("shell.help.settings")} data={bundle.settings} />
      <DetailsSection title={t("shell.help.appMetadata")} data={bundle.app} />
      <DetailsSection title={t("shell.help.customProvidersModels")} data={bundle.providers} />
      <DetailsSection title={t("shell.help.mcpServers")} data={bundle.mcpServers} />
      {bundle.memoryDiagnostics && (
        <DetailsSection title={t("shell.help.memoryDiagnostics")} data={bundle.memoryDiagnostics} />
      )}
    </>
  );
}
