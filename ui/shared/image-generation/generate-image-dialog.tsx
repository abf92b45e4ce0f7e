/*
 * Collects a prompt, a style, a model and a target app, and starts an image job from them. The
 * outer component gives Form a key from the number of openings, so that a new opening begins with
 * fresh state. Form derives the target app and the one problem to show from its fields on each
 * render, and any problem disables the button. Generating stores the model first, then starts the
 * job, and closes the dialog only if it got a job and has not been closed meanwhile.
 */
import { useRef, useState } from "react";
import { maxImagePromptLength } from "#bridge/shared/machines/image-generation.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TileChoice } from "#ui/kit/tile-choice.tsx";
import { useOpenings } from "#ui/kit/use-openings.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { showOptions } from "#ui/base/translations/options.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { useForm } from "../use-form.ts";
import { ImageModelPicker } from "./image-model-picker.tsx";
import { imageStyles } from "./image-styles.tsx";
import { TargetAppSelector } from "./target-app-selector.tsx";
import { type ImageRequest, useImageGeneration } from "./use-image-generation.ts";
import { useImageModel } from "./use-image-model.ts";

interface GenerateImageDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  defaultAppId?: number | null;
  /** The chat in whose composer it is. */
  chatId?: number;
}

/** Starts a job that generates an image into an app's media folder. */
export function GenerateImageDialog(props: GenerateImageDialogProps) {
  const openings = useOpenings(props.open);
  // Every composer has one, which mostly never opens.
  return openings > 0 && <Form key={openings} {...props} />;
}

function Form({ open, onOpenChange, defaultAppId, chatId }: GenerateImageDialogProps) {
  const { t } = useTranslator("home");
  // The folder of chats without an app keeps only pictures that are made in such a chat.
  const apps = useApps().apps.filter(
    ({ id, isDefaultChatProject }) => !isDefaultChatProject || id === defaultAppId,
  );
  const { start } = useImageGeneration();
  const model = useImageModel();
  const { form, change, forget } = useForm(() => ({ prompt: "" }), "image-prompt");
  const [themeMode, setThemeMode] = useState<ImageRequest["themeMode"]>("plain");
  // Only a first suggestion. It may name no app, or one that is not in the list, and then the user
  // has to choose.
  const [chosenAppId, setChosenAppId] = useState(defaultAppId);
  const [isStarting, setStarting] = useState(false);
  const promptField = useRef<HTMLTextAreaElement>(null);
  // A ref, since generate reads it after waiting: a state variable would still have the value from
  // the render in which the click happened.
  const wasClosed = useRef(false);

  // Spaces at the ends neither count towards the length nor make a prompt: "  fox " has length 3,
  // and blanks alone are a missing prompt. The field itself keeps what was typed.
  const prompt = form.prompt.trim();
  // A prompt of exactly the maximum length is allowed.
  const isTooLong = prompt.length > maxImagePromptLength;
  // A single app is taken without being chosen. With several, an id that matches none leaves app
  // undefined, which shows up as a problem below.
  const app = apps.length === 1 ? apps[0] : apps.find(({ id }) => id === chosenAppId);
  // One hint at a time: first the model's problem, then a missing prompt or app, then the length.
  // A prompt that is too long while no app is chosen thus asks for the app first.
  const problem =
    model.problem ??
    missingHint(prompt !== "", app !== undefined) ??
    (isTooLong ? phrase("home:shared.imageGeneration.promptTooLong") : null);
  // Shown below the prompt all the time, and as the field's error once the prompt is too long.
  const lengthText = t("shared.imageGeneration.promptLength", {
    length: prompt.length,
    max: maxImagePromptLength,
  });
  // Cancel, the dialog's own ways of closing and a started job all come through here, so wasClosed
  // is set whichever way it closes.
  const close = () => {
    wasClosed.current = true;
    onOpenChange(false);
  };

  const generate = async () => {
    // The button is disabled without an app; this check also tells the compiler that app is
    // defined.
    if (!app) return;
    setStarting(true);
    const target = { targetAppId: app.id, targetAppName: app.name };
    // Outside a chat the request has no source or chatId at all, instead of an undefined one.
    const origin = chatId === undefined ? {} : { source: "chat" as const, chatId };
    // The job is started only after the model has been stored. If that fails, start is not called,
    // jobId is null, and the dialog stays open with its prompt.
    const jobId = await model.store().then(
      () => start({ prompt, themeMode, ...origin, ...target }),
      // A toast says why the model could not be stored.
      () => null,
    );
    setStarting(false);
    // Done even if the dialog has been closed meanwhile, because the prompt has served its purpose
    // once a job exists. Without a job the draft stays.
    if (jobId) forget();
    // A late answer must not close the dialog that the user has opened since.
    if (jobId && !wasClosed.current) close();
  };

  return (
    <Dialog
      size="lg"
      open={open}
      onOpenChange={close}
      initialFocus={promptField}
      title={t("shared.imageGeneration.generateImage")}
      description={t("shared.imageGeneration.describeImageWantGenerate")}
      footer={
        <>
          <span className="mr-auto self-center text-small text-3">{problem && t(problem)}</span>
          <Button onClick={close}>{t("common:cancel")}</Button>
          <Button
            variant="ink"
            busy={isStarting}
            disabled={problem !== null}
            onClick={() => void generate()}
          >
            {isStarting
              ? t("shared.imageGeneration.starting")
              : t("shared.imageGeneration.generate")}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <section className="rounded-2 border px-3 pt-2 pb-3">
          <h3 className="mb-1 font-medium">{t("shared.imageGeneration.imageModel")}</h3>
          <ImageModelPicker model={model} />
        </section>
        <Field
          label={t("shared.imageGeneration.prompt")}
          description={lengthText}
          error={isTooLong && lengthText}
        >
          <TextArea
            ref={promptField}
            rows={5}
            className="max-h-sm"
            placeholder={t("shared.imageGeneration.describeImageWantCreate")}
            value={form.prompt}
            onChange={({ target }) => change({ prompt: target.value })}
          />
        </Field>
        <TileChoice
          label={t("shared.imageGeneration.style")}
          options={showOptions(imageStyles, t)}
          value={themeMode}
          onValueChange={setThemeMode}
        />
        <div className="flex flex-col gap-1">
          <span className="font-medium">{t("shared.imageGeneration.saveApp")}</span>
          <TargetAppSelector
            apps={apps}
            selectedAppId={app?.id ?? null}
            onSelect={setChosenAppId}
          />
        </div>
      </div>
    </Dialog>
  );
}

/**
 * If both are missing, one hint asks for both. With a prompt but no app it asks for the app, with
 * an app but no prompt for the prompt.
 */
function missingHint(hasPrompt: boolean, hasApp: boolean): Phrase | null {
  if (hasApp) return hasPrompt ? null : phrase("home:shared.imageGeneration.enterPromptGenerate");
  return hasPrompt
    ? phrase("home:shared.imageGeneration.selectAppSave")
    : phrase("home:shared.imageGeneration.enterPromptSelectApp");
}
