/*
 * A card for choosing the browser of web tasks, whether its session is external, and optionally
 * the path of an executable. A query lists the installed browsers: they fill the select, and the
 * detected ones are listed again at the foot. Each control writes its change at once, so there is
 * no save step.
 */
import { useQuery } from "@tanstack/react-query";
import { Globe, RefreshCw } from "lucide-react";
import { useState } from "react";
import type { InstalledBrowser } from "#bridge/contracts/settings.ts";
import type { WebAutomationBrowser } from "#bridge/shared/settings/choices.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { phrase, useTranslator, verbatim } from "#ui/base/translations/translator.ts";
import { SelectRow, SwitchRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";

/** Which browser the agent's website tasks use. */
export function WebAutomationSettings() {
  const { t } = useTranslator("settings");
  const { settings, write } = useSettingWriter();
  const detection = useQuery({
    queryKey: queryKeys.system.installedBrowsers,
    queryFn: () => ipcClient.settings.getInstalledBrowsers(),
    refetchOnMount: "always",
  });
  // Until the first answer arrives, the select offers "auto" alone.
  const browsers = detection.data ?? [];

  function choose(id: WebAutomationBrowser) {
    // An id without an entry in the list gives an empty object, so both paths are undefined and
    // only the id is written.
    const { profilePath, executablePath } = browsers.find((browser) => browser.id === id) ?? {};
    // A path that detection did not supply is left out of the write altogether. Setting its key to
    // undefined instead would make it part of the change.
    write({
      webAutomationBrowser: id,
      ...(profilePath && { webAutomationProfilePath: profilePath }),
      ...(executablePath && { webAutomationExecutablePath: executablePath }),
    });
  }

  // The switch for an external session sets the session source and the bridge flag in one write,
  // so the two change together. The same flag also has its own switch, `TessorinBridgeSwitch`,
  // which leaves the session source as it is.
  return (
    <Card className="my-4 px-4 pb-4">
      <header className="flex items-center gap-3 border-b py-3">
        <Globe className="shrink-0 text-2" />
        <div className="min-w-0 flex-1">
          <h3 className="font-semibold">{t("rows.webAutomation")}</h3>
          <p className="text-small text-2">{t("rows.chooseBrowserSessionUsed")}</p>
        </div>
        <Button busy={detection.isFetching} onClick={() => void detection.refetch()}>
          {!detection.isFetching && <RefreshCw />}
          {t("rows.detect")}
        </Button>
      </header>
      <SelectRow<WebAutomationBrowser>
        id="web-automation-browser"
        label={t("rows.preferredBrowser")}
        description={null}
        value={settings?.webAutomationBrowser ?? "auto"}
        options={[
          { value: "auto", label: phrase("settings:rows.automatic") },
          ...browsers.map(({ id, name, detected }) => ({
            value: id,
            label: detected ? verbatim(name) : phrase("settings:rows.notDetected", { name }),
            disabled: !detected,
          })),
        ]}
        onChange={choose}
      />
      <SwitchRow
        id="web-automation-external"
        label={t("rows.useExternalBrowserSession")}
        description={null}
        checked={settings?.webAutomationSessionSource === "external"}
        onChange={(isOn) =>
          write({
            webAutomationSessionSource: isOn ? "external" : "embedded",
            enableBrowserTessorinBridge: isOn,
          })
        }
      />
      <ExecutableRow
        stored={settings?.webAutomationExecutablePath ?? ""}
        onChange={(path) => write({ webAutomationExecutablePath: path })}
      />
      <Banner variant="warn" className="my-4">
        {t("rows.externalSessionsCanAccess")}
      </Banner>
      <DetectedBrowsers browsers={browsers.filter(({ detected }) => detected)} />
    </Card>
  );
}

/**
 * Shows the draft while the user types and the stored path otherwise. With "/bin/a" stored, typing
 * "b" makes the draft "/bin/ab", which shows at once although the store may still hold "/bin/a".
 */
function ExecutableRow({ stored, onChange }: { stored: string; onChange: (path: string) => void }) {
  const { t } = useTranslator("settings");
  // The stored value lags behind the typing, and would swallow letters.
  const [draft, setDraft] = useState<string | null>(null);
  // Ties the row's label to the text field, so both must use the same id.
  const id = "web-automation-executable";
  return (
    <SettingRow htmlFor={id} label={t("rows.browserExecutableOptional")}>
      <TextField
        id={id}
        mono
        className="@xl:w-md"
        placeholder={String.raw`/usr/bin/google-chrome or C:\\…\\chrome.exe`}
        spellCheck={false}
        value={draft ?? stored}
        onValueChange={(path) => {
          // Each keystroke is also written, so leaving the field has nothing to save and can
          // simply drop the draft. An emptied field holds "", which `??` keeps, whereas null
          // brings back the stored path.
          setDraft(path);
          onChange(path);
        }}
        onBlur={() => setDraft(null)}
      />
    </SettingRow>
  );
}

/**
 * Expects detected browsers only; the parent filters them. Each line shows the profile path, or
 * else the executable's, or else just the word for detected.
 */
function DetectedBrowsers({ browsers }: { browsers: InstalledBrowser[] }) {
  const { t } = useTranslator("settings");
  if (browsers.length === 0)
    return <p className="text-small text-2">{t("rows.noSupportedInstalledBrowser")}</p>;
  return (
    <ul aria-label={t("rows.detectedBrowsers")} className="flex flex-col gap-1 text-small">
      {browsers.map(({ id, name, profilePath, executablePath }) => (
        <li key={id} className="flex justify-between gap-4">
          <span className="shrink-0 font-medium">{name}</span>
          <code className="truncate text-2">
            {profilePath ?? executablePath ?? t("rows.detected")}
          </code>
        </li>
      ))}
    </ul>
  );
}
