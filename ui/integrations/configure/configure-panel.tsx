/*
 * Reads the selected app from shared state and stacks the cards that configure it, or asks for a
 * selection when there is none.
 */
import { useAtomValue } from "jotai";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { NeonProjectInfo } from "../neon/project-info.tsx";
import { AppCommandsEditor } from "./app-commands-editor.tsx";
import { DatabaseSetupChooser } from "./database-setup-chooser.tsx";
import { LocalEnvVarsEditor } from "./env-vars-editor.tsx";

/** The preview's mode for the selected app's database, variables and commands. */
export function ConfigurePanel() {
  const { t } = useTranslator("home");
  const appId = useAtomValue(selectedAppIdAtom);
  // The key remounts the cards when another app is selected. They take begun text and open forms
  // from state that is set up at mount, so without it one app's input would show under another.
  return (
    <div key={appId} className="mx-auto flex w-full max-w-3xl flex-col gap-4 p-4">
      {appId === null ? (
        <p className="text-center text-2">
          {t("integrations.configure.selectAppManageEnvironment")}
        </p>
      ) : (
        <>
          <DatabaseSetupChooser appId={appId} />
          <LocalEnvVarsEditor appId={appId} />
          <AppCommandsEditor appId={appId} />
          <NeonProjectInfo appId={appId} />
        </>
      )}
    </div>
  );
}
