/*
 * Asks for a name and copies the app with or without its history, then gives the copy a chat and
 * goes to its page. The dialog holds the name and the running variant, while useCopyApp does the
 * work in a fixed order. The user may close the dialog meanwhile: the work goes on to the end, but
 * it then asks isWaitedFor and doesn't take him to the copy. Errors of any step come back to the
 * dialog and are shown as a toast.
 */
import { useNavigate } from "@tanstack/react-router";
import { useSetAtom } from "jotai";
import { Copy, History } from "lucide-react";
import { useRef, useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useCreateChat } from "#ui/base/data/use-create-chat.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { OptionButton } from "#ui/kit/option-button.tsx";
import { useNewAppName } from "#ui/base/data/use-app-names.ts";
import { useAssertSaved } from "#ui/files/editor/edit-states.ts";
import type { AppDialogProps } from "./app-dialog-props.ts";

/**
 * Says what to copy and also which of the two buttons shows that it is busy.
 */
type Variant = "with history" | "without history";

/** Makes an app of its own from this one and shows it. */
export function CopyAppDialog({ app, open, close }: AppDialogProps) {
  const { t } = useTranslator("home");
  // Suggests "Night Bus-copy" for "Night Bus". That name may be taken already, in which case both
  // buttons stay disabled until it is changed.
  const [text, setText] = useState(`${app.name}-copy`);
  const [running, setRunning] = useState<Variant | null>(null);
  const { isTaken, isChecking, isUsable, otherFolderName } = useNewAppName(text);
  const copyApp = useCopyApp();
  const assertSaved = useAssertSaved(app.id);
  // A ref and not state, because the running copy has to see a change made after it started. A
  // state value would stay as it was in the render in which the button was clicked.
  const isWaiting = useRef(true);
  // The way out for the user, by the button or by dismissing the dialog. The ref is never set back
  // to true, which is fine since each opening mounts the dialog anew.
  const leave = () => {
    isWaiting.current = false;
    close();
  };

  const copy = async (variant: Variant) => {
    setRunning(variant);
    try {
      // Throws while the app has unsaved edits, before anything is sent to the host. It stands
      // inside the try, so the message becomes a toast and the buttons are released again.
      assertSaved();
      await copyApp({
        appId: app.id,
        newAppName: text,
        withHistory: variant === "with history",
        // A function, so the answer is fetched after each wait and not fixed at the start.
        isWaitedFor: () => isWaiting.current,
        onCopied: close,
      });
    } catch (error) {
      showError(errorMessage(error));
    } finally {
      // Runs after a failure too, so the user can correct the cause and try again in the same
      // dialog.
      setRunning(null);
    }
  };
  // While one variant runs, both buttons are disabled but just the chosen one shows as busy. A
  // name that can't be used blocks both.
  const optionProps = (variant: Variant) => ({
    busy: running === variant,
    disabled: running !== null || !isUsable,
    onClick: () => void copy(variant),
  });

  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && leave()}
      title={t("navigation.appDetails.copy", { name: app.name })}
      description={
        <>
          {t("navigation.appDetails.createCopyApp")}
          <br />
          {t("navigation.appDetails.noteDoesNotCopy")}
        </>
      }
      footer={<Button onClick={leave}>{t(running ? "common:close" : "common:cancel")}</Button>}
    >
      <div className="flex flex-col gap-4">
        {(app.neonProjectId || app.supabaseProjectId) && (
          <Banner variant="warn">
            {t("navigation.appDetails.sharesDatabase", { name: app.name })}
          </Banner>
        )}
        <Field
          label={t("navigation.appDetails.newProjectName")}
          disabled={running !== null}
          error={isTaken && t("appNameExists")}
          description={otherFolderName && t("appFolderPreview", { folderName: otherFolderName })}
        >
          <TextField
            size="lg"
            placeholder={t("navigation.appDetails.enterNewAppName")}
            value={text}
            onValueChange={(next) => setText(next)}
            trailing={isChecking && <Spinner />}
          />
        </Field>
        <div className="flex flex-col gap-2">
          <OptionButton
            icon={<History />}
            title={t("navigation.appDetails.copyAppWithHistory")}
            isRecommended
            {...optionProps("with history")}
          >
            {t("navigation.appDetails.copiesEntireAppIncluding")}
          </OptionButton>
          <OptionButton
            icon={<Copy />}
            title={t("navigation.appDetails.copyAppWithoutHistory")}
            {...optionProps("without history")}
          >
            {t("navigation.appDetails.usefulIfCurrentApp")}
          </OptionButton>
        </div>
      </div>
    </Dialog>
  );
}

interface CopyRequest {
  appId: number;
  newAppName: string;
  withHistory: boolean;
  /** Who has closed the dialog stays where he is. */
  isWaitedFor: () => boolean;
  /** The copy is complete and about to be shown. */
  onCopied: () => void;
}

/**
 * Gives a function that does the steps after one another. If a step after the copying fails, the
 * copied app remains and the caller gets the error.
 */
function useCopyApp() {
  const createChat = useCreateChat();
  const navigate = useNavigate();
  const selectApp = useSetAtom(selectedAppIdAtom);
  const { refreshApps } = useApps();
  // Takes the two callbacks out, so the request to the host holds nothing but the id, the name and
  // the flag.
  return async ({ isWaitedFor, onCopied, ...request }: CopyRequest) => {
    const { app: copy } = await ipcClient.app.copyApp(request);
    if (isWaitedFor()) selectApp(copy.id);
    // Before the navigation, since the details page finds its app in this list and would otherwise
    // say that there is none.
    await refreshApps();
    // Not tied to the dialog: a copy gets its chat even if nobody waits for it any more.
    await createChat(copy.id);
    // Asked a second time, because the dialog may have been closed during the refresh or while the
    // chat was made.
    if (!isWaitedFor()) return;
    onCopied();
    await navigate({ to: "/app-details", search: { appId: copy.id } });
  };
}
