/*
 * Leads the help dialog from its options through the review of a session to the finished upload.
 * Opening the atom with uploadChatId loads that chat's bundle; once it arrives, the review takes
 * over, and a successful upload leads on to the screen with the session id. Two values tell where
 * things stand: screen is the goal, while shown, from useScreenTransition, is what is drawn and
 * can lag behind during a slide. One Dialog serves the three screens, and parts returns its title,
 * body and footer.
 */
import { useAtom } from "jotai";
import { ArrowLeft } from "lucide-react";
import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import type { SessionDebugBundle } from "#bridge/contracts/debug-bundle.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog, type DialogProps } from "#ui/kit/dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { helpDialogAtom } from "./state.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { BundleReview } from "./bundle-review.tsx";
import { uploadSessionBundle } from "./session-upload.ts";
import { UploadComplete } from "./upload-complete.tsx";
import { type Direction, useScreenTransition } from "./use-screen-transition.ts";

/**
 * Each later screen carries the data it needs, so a review without a bundle or a finished upload
 * without an id can't be expressed.
 */
type Screen =
  | { name: "main" }
  | { name: "review"; bundle: SessionDebugBundle }
  | { name: "upload-complete"; sessionId: string };

/**
 * The order gives the direction of the slide: main to review goes from 0 to 1, so the direction is
 * 1, and going back gives -1. A new screen has to be listed here, as indexOf would otherwise place
 * it at -1, before main.
 */
const helpScreenOrder: Screen["name"][] = ["main", "review", "upload-complete"];
const placeOf = ({ name }: Screen) => helpScreenOrder.indexOf(name);

/** What one screen puts into the dialog that all of them share. */
type ScreenParts = Pick<DialogProps, "title" | "description" | "footer" | "size" | "children">;

interface HelpScreensProps {
  /** What the main screen offers. */
  children: ReactNode;
  openSessionReportIssue: (sessionId: string) => Promise<void>;
}

/** The help dialog during one opening: its options, or the upload of a chat's session. */
export function HelpScreens({ children, openSessionReportIssue }: HelpScreensProps) {
  const { t } = useTranslator(["home", "common"]);
  const [{ open, uploadChatId }, setHelp] = useAtom(helpDialogAtom);
  const [screen, setScreen] = useState<Screen>({ name: "main" });
  const [direction, setDirection] = useState<Direction>(1);
  const { shown, content } = useScreenTransition(screen, direction);
  const [isUploading, setUploading] = useState(false);
  const [hasFailed, setFailed] = useState(false);

  const close = () => setHelp({ open: false });
  const moveTo = (next: Screen) => {
    setDirection(placeOf(next) > placeOf(screen) ? 1 : -1);
    setScreen(next);
  };

  // An effect event sees the current screen without being a dependency, so a change of screen does
  // not make the effect below load again.
  const review = useEffectEvent((bundle: SessionDebugBundle) => {
    // Drops uploadChatId while open stays true. This instance stays mounted, and going back from
    // the review leads to the options and not to the loading screen.
    setHelp({ open: true });
    moveTo({ name: "review", bundle });
  });
  const giveUp = useEffectEvent((error: unknown) => {
    console.error("Failed to load chat session:", error);
    showError(t("home:help.failedToLoadChatSession"));
    close();
  });
  useEffect(() => {
    if (!open || uploadChatId === undefined) return undefined;
    // The cleanup turns this off when the dialog closes or another chat is asked for, so a late
    // bundle or failure is ignored.
    let isWanted = true;
    ipcClient.misc.getSessionDebugBundle(uploadChatId).then(
      (bundle) => isWanted && review(bundle),
      (error: unknown) => isWanted && giveUp(error),
    );
    return () => void (isWanted = false);
  }, [open, uploadChatId]);

  const upload = async (bundle: SessionDebugBundle) => {
    setUploading(true);
    try {
      // The upload is awaited before moveTo is called, so a failure skips the move and the review
      // stays for another try.
      moveTo({ name: "upload-complete", sessionId: await uploadSessionBundle(bundle) });
    } catch (error) {
      console.error("Failed to upload chat logs:", error);
      setFailed(true);
    } finally {
      setUploading(false);
    }
  };

  const parts = (): ScreenParts => {
    if (shown.name === "upload-complete") {
      // The dialog closes whether or not the issue could be opened, since finally runs on failure
      // too.
      const createIssue = () => void openSessionReportIssue(shown.sessionId).finally(close);
      return {
        title: t("help.uploadComplete"),
        children: <UploadComplete sessionId={shown.sessionId} onCreateIssue={createIssue} />,
      };
    }
    if (shown.name === "review") {
      const goBack = () => moveTo({ name: "main" });
      return {
        size: "xl",
        title: (
          <span className="flex items-center gap-2">
            <IconButton size="sm" label={t("common:back")} className="-ml-1" onClick={goBack}>
              <ArrowLeft />
            </IconButton>
            {t("help.okToUpload")}
          </span>
        ),
        description: t("help.reviewSubmission"),
        children: <BundleReview bundle={shown.bundle} />,
        footer: (
          <>
            <Button onClick={goBack}>{t("common:cancel")}</Button>
            <Button variant="ink" busy={isUploading} onClick={() => void upload(shown.bundle)}>
              {isUploading ? t("common:uploading") : t("help.upload")}
            </Button>
          </>
        ),
      };
    }
    // This screen still slides away after the bundle has come.
    if (uploadChatId !== undefined || screen.name === "review") {
      return {
        title: (
          <span className="flex items-center gap-2">
            <Spinner />
            {t("home:help.preparingUpload")}
          </span>
        ),
        footer: (
          <Button size="sm" onClick={close}>
            {t("common:cancel")}
          </Button>
        ),
      };
    }
    return {
      title: t("help.needHelp"),
      description: t("help.helpOptions"),
      children,
    };
  };

  // The body is split off because it belongs inside the element that the transition's ref points
  // to, while the rest are props of the Dialog.
  const { children: body, ...head } = parts();
  return (
    <>
      <Dialog
        open={open}
        onOpenChange={(isOpen) => !isOpen && close()}
        className="max-h-4/5 overflow-hidden"
        {...head}
      >
        <div ref={content}>{body}</div>
      </Dialog>
      <Dialog
        alert
        open={hasFailed}
        onOpenChange={setFailed}
        title={t("shell.help.failedUploadChatLogs")}
        footer={<Button onClick={() => setFailed(false)}>{t("common:ok")}</Button>}
      />
    </>
  );
}
