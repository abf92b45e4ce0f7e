/*
 * Carries out the approval of an app blueprint and translates between a blueprint and the chat
 * prompt that approves it. `applyBlueprint` runs its host calls one after another, collects
 * failures as report lines and decides at the end whether the approval stands. `approvalPrompt`
 * writes the text for the agent, and `readApproval` recovers the editable fields from that text,
 * so the labels and their order in the two must change together.
 */
import {
  type AppBlueprint,
  approvalOpening,
  ownWordsOpening,
} from "#bridge/contracts/app-blueprint.ts";
import { normalizeAppName, slugifyAppName } from "#bridge/shared/app-names.ts";
import { errorMessage, isConflict } from "#bridge/shared/errors.ts";
import { withoutAppMentions } from "#bridge/shared/outside-text.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { folderNameOf } from "#ui/shared/folder-name.ts";
import { noTheme } from "#ui/base/data/use-themes.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import type { BlueprintEditor } from "./edits.ts";

// Not translated: the model reads it.
export function approvalPrompt(blueprint: AppBlueprint): string {
  const visuals = blueprint.visuals.map(
    ({ type, description, prompt }) => `- ${type}: ${description}\n  Prompt: ${prompt}`,
  );
  const written = [
    `${approvalOpening} Please build the app based on the following approved blueprint:`,
    "",
    `App Name: ${blueprint.appName}`,
    `Template: ${blueprint.templateId}`,
    `Theme: ${blueprint.themeId}`,
    `Primary Color: ${blueprint.primaryColor}`,
    `Design Direction: ${blueprint.designDirection}`,
    "",
    "Visual Assets:",
    visuals.join("\n") || "No visuals planned",
  ].join("\n");
  // Only the generated part loses its app mentions. The user's prompt is appended afterwards, so
  // mentions typed there survive.
  return withoutAppMentions(written) + ownWordsOpening + blueprint.userPrompt;
}

/** What such a prompt says of the fields that the user could edit. */
export function readApproval(prompt: string) {
  // Not translated: a prompt is read.
  const fields =
    /^App Name: ([^]*?)\nTemplate: (.*)\nTheme: (.*)\nPrimary Color: (.*)\nDesign Direction: ([^]*?)\n\nVisual Assets:$/m;
  // The name and the design direction may span lines, the other fields may not. The match runs up
  // to the "Visual Assets:" line, so a direction such as "Calm\n\nFonts: two" is read whole. A
  // prompt that does not match gives five empty strings.
  const [, appName = "", templateId = "", themeId = "", primaryColor = "", designDirection = ""] =
    fields.exec(prompt) ?? [];
  return { appName, templateId, themeId, primaryColor, designDirection };
}

export interface BlueprintTarget {
  appId: number;
  editor: BlueprintEditor;
  restartApp: () => Promise<void>;
}

export type Application =
  | { kind: "name-conflict" }
  /** The approval must be taken back. */
  | { kind: "failed"; report: string }
  /** The report names what could not be done, if anything. */
  | { kind: "applied"; appName: string; report?: string };

/** Gives the app the blueprint's name, template and theme, in this order. */
export async function applyBlueprint(
  blueprint: AppBlueprint,
  { appId, editor, restartApp }: BlueprintTarget,
): Promise<Application> {
  const { chatId } = editor;
  const issues: string[] = [];
  /** Resolves to undefined after a failure. */
  const attempt = <Result>(issue: Phrase, step: Promise<Result>) =>
    step.catch((error: unknown) => void issues.push(`${String(issue)} (${errorMessage(error)})`));
  // Gives, for example, "Heading:\n- Could not rename the app. (No luck)", with one dash line for
  // each issue.
  const report = (heading: Phrase) => [`${String(heading)}:`, ...issues].join("\n- ");

  const app = await attempt(
    phrase("chat:transcript.cards.couldNotLoadApp"),
    ipcClient.app.getApp(appId),
  );
  // There are three results: an object with the final name, null for a name that is taken, and
  // undefined when the rename threw. If the app could not be loaded, the rename is skipped and the
  // blueprint's name is carried on.
  const renamed = app
    ? await attempt(
        phrase("chat:transcript.cards.couldNotRenameApp"),
        renameApp(app, blueprint.appName),
      )
    : { name: blueprint.appName, hasMoved: false };
  // Returning here, before the template and theme steps, lets the user pick another name with
  // nothing applied yet.
  if (renamed === null) return { kind: "name-conflict" };
  const appName = renamed?.name;
  // The host may settle on another name, such as "Hot Room 2" for "Hot Room". The blueprint is
  // updated to match, first at the host and then, only if that worked, in the local editor.
  if (appName !== undefined && appName !== blueprint.appName)
    await attempt(
      phrase("chat:transcript.cards.appRenamedButBlueprint", { appName }),
      ipcClient.appBlueprint
        .editField({ chatId, field: "appName", value: appName })
        .then(() => editor.patch({ appName })),
    );

  const { templateId, themeId } = blueprint;
  // The template is skipped when the rename failed, while the theme below is still attempted.
  const template =
    appName === undefined
      ? undefined
      : await attempt(
          phrase("chat:transcript.cards.couldNotApplySelected"),
          ipcClient.template.applyAppTemplate({ appId, templateId, chatId }),
        );
  if (template?.warning) showWarning(template.warning);
  await attempt(
    phrase("chat:transcript.cards.couldNotApplySelectedTheme"),
    applyTheme(appId, themeId),
  );
  // A restart that the template needs is awaited and its failure reported.
  if (template?.needsRestart)
    await attempt(phrase("chat:transcript.cards.couldNotRestartApp"), restartApp());
  // Moving the folder has stopped the app. The agent need not wait for the install, and the preview
  // shows a failure itself.
  else if (renamed?.hasMoved) restartApp().catch(() => {});

  // This has to be checked before the template, because a failed rename also leaves `template`
  // undefined and would otherwise be reported under the wrong heading.
  if (appName === undefined)
    return {
      kind: "failed",
      report: report(phrase("chat:transcript.cards.couldNotRenameAppPlease")),
    };
  if (!template)
    return {
      kind: "failed",
      report: report(phrase("chat:transcript.cards.couldNotApplySelectedTemplate")),
    };
  // Failures of loading, the name write-back, the theme or the awaited restart end up here: the
  // approval stands and the report lists them.
  if (issues.length === 0) return { kind: "applied", appName };
  return {
    kind: "applied",
    appName,
    report: report(phrase("chat:transcript.cards.blueprintApprovedButSome")),
  };
}

/** Resolves to the name that the app has afterwards, or to null when the name is taken. */
async function renameApp(
  app: { id: number; name: string; path: string },
  wanted: string,
): Promise<{ name: string; hasMoved: boolean } | null> {
  const appName = normalizeAppName(wanted);
  const appPath = slugifyAppName(appName);
  // The folder is compared too, so an app that has the right name in a differently named folder is
  // still renamed. An empty name leaves the app as it is.
  if (!wanted || (appName === app.name && appPath === folderNameOf(app.path)))
    return { name: wanted, hasMoved: false };
  try {
    const request = { appId: app.id, appName, appPath, autoResolveConflicts: true };
    const { name, path } = await ipcClient.app.renameApp(request);
    return { name, hasMoved: path !== app.path };
  } catch (error) {
    // Only a conflict becomes null. Other errors go on to `attempt`, which turns them into a
    // report line.
    if (isConflict(error)) return null;
    throw error;
  }
}

async function applyTheme(appId: number, themeId: string): Promise<void> {
  // An app without a stored theme counts as having `noTheme`, so choosing no theme for it sends no
  // write.
  const current = (await ipcClient.template.getAppTheme({ appId })) ?? noTheme;
  if (current !== themeId) await ipcClient.template.setAppTheme({ appId, themeId });
}
