import { FolderOpen } from "lucide-react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { Collapsible } from "#ui/kit/collapsible.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { Status } from "#ui/kit/status.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { buildSettings } from "#ui/shell/build-settings.ts";
import { useTranslator } from "#ui/shell/translations/translator.ts";
import { ChosenFolder } from "../dialogs/chosen-folder.tsx";
import { useAppImport } from "./use-app-import.ts";

interface ImportAppDialogProps {
  isOpen: boolean;
  onClose: () => void;
}

/** Makes an app of a folder with code. What the user has filled in outlives the dialog's closing. */
export function ImportAppDialog({ isOpen, onClose }: ImportAppDialogProps) {
  const { t } = useTranslator("home");
  const appImport = useAppImport({ onImported: onClose });
  const { form, isNameTaken, running, hasBothCommandsOrNone } = appImport;
  const isImporting = running === "import";
  const canImport = form.folder && !isNameTaken && hasBothCommandsOrNone;
  return (
    <Dialog
      open={isOpen}
      onOpenChange={(open) => !open && onClose()}
      title={t("importApp")}
      description={t("importAppDescription")}
      footer={
        <>
          <Button disabled={isImporting} onClick={onClose}>
            {t("common:cancel")}
          </Button>
          <Button
            variant="ink"
            disabled={!canImport}
            busy={isImporting}
            onClick={() => form.folder && void appImport.importApp(form.folder)}
          >
            {isImporting ? t("common:importing") : t("import")}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <Banner>
          {t(buildSettings.newIssueUrl ? "importExperimental" : "importExperimentalWithoutHelp")}
        </Banner>
        {form.folder ? (
          <FolderForm {...appImport} folder={form.folder} />
        ) : (
          <Button
            className="w-full"
            busy={running === "pick"}
            onClick={() => void appImport.pickFolder()}
          >
            {running !== "pick" && <FolderOpen />}
            {running === "pick" ? t("selectingFolder") : t("selectFolder")}
          </Button>
        )}
      </div>
    </Dialog>
  );
}

type AppImport = ReturnType<typeof useAppImport>;
type FolderFormProps = AppImport & { folder: NonNullable<AppImport["form"]["folder"]> };

function FolderForm({
  folder,
  form,
  change,
  clear,
  running,
  isNameTaken,
  isCheckingName,
  hasBothCommandsOrNone,
}: FolderFormProps) {
  const { t } = useTranslator("home");
  const isImporting = running === "import";
  return (
    <>
      <ChosenFolder
        label={t("selectedFolder")}
        path={folder.path}
        clearLabel={t("clearSelection")}
        disabled={isImporting}
        onClear={clear}
      />
      <Checkbox
        label={t("copyToVelkrinStudioApps")}
        checked={form.isCopied}
        disabled={isImporting}
        onCheckedChange={(isCopied) => change({ isCopied })}
      />
      <Field label={t("appName")} disabled={isImporting} error={isNameTaken && t("appNameExists")}>
        <TextField
          size="lg"
          placeholder={t("enterNewAppName")}
          value={form.name}
          onValueChange={(name) => change({ name })}
          trailing={isCheckingName && <Spinner />}
        />
      </Field>
      <Collapsible title={t("advancedOptions")}>
        <div className="flex flex-col gap-3">
          <Field label={t("installCommand")} disabled={isImporting}>
            <TextField
              mono
              size="lg"
              placeholder="pnpm install"
              value={form.installCommand}
              onValueChange={(installCommand) => change({ installCommand })}
            />
          </Field>
          <Field
            label={t("startCommand")}
            disabled={isImporting}
            error={!hasBothCommandsOrNone && t("bothCommandsRequired")}
          >
            <TextField
              mono
              size="lg"
              placeholder="pnpm dev"
              value={form.startCommand}
              onValueChange={(startCommand) => change({ startCommand })}
            />
          </Field>
        </div>
      </Collapsible>
      {!folder.hasAiRules && (
        <Banner variant="warn" title={t("noAiRulesFound")}>
          AI_RULES.md lets VelkrinStudio know which tech stack to use for editing the app
        </Banner>
      )}
      {isImporting && <Status variant="busy">{t("importingApp")}</Status>}
    </>
  );
}
