/*
 * Copies a file or an attachment to a path in the app, and tells the model what came of it. Checks
 * of the target come first, then the copy itself, then the notes for the model. All of it runs
 * within `announceChange`, whose lock for the app keeps two copies from overlapping. The copy
 * brings its own list of changes, so it is handed to `knownFiles` here, which `changeFiles` would
 * otherwise do.
 */
import { z } from "zod";
import { errorMessage } from "#bridge/shared/errors.ts";
import { findTextForPrompt } from "#host/apps/files/bounded-reader.ts";
import { executeCopyTag, locateCopy, readCopySource } from "#host/chat/applier/copy-file.ts";
import { assertHoldsNoMission } from "#host/chat/applier/mission-ledgers.ts";
import { describeUnseenText } from "#host/chat/known-files/unseen-text.ts";
import { inFolderOfPath, isInReferencedApp } from "#host/chat/mentions/apps.ts";
import { officeKindOf } from "#host/office/documents/codec/index.ts";
import { defineTool, ToolFailure } from "../../tool-set/tool.ts";
import { assertReplacesOwn } from "../office/office-files.ts";
import { announceChange } from "./change-files.ts";
import { findOldEncoding } from "./old-encoding.ts";

export const copyFileTool = defineTool({
  name: "copy_file",
  effect: "edits",
  isEssential: true,
  summary: "Copy a file to a new path within the project.",
  description: "Copy a file, also an attachment.",
  input: z.object({
    from: z.string(),
    to: z.string(),
  }),
  scopedPaths: ({ from, to }) => [from, to],
  failure: ({ from = "file" }) => `Error copying ${from}`,
  run: ({ from, to }, call) =>
    announceChange(call, async () => {
      // Whatever throws in here stops the call before anything is copied. The early return for an
      // attachment ends only these checks, not the copy, and it comes after the one for missions,
      // which therefore holds for attachments too.
      await call.inFolder(async (folder) => {
        const target = await locateCopy(folder, from, to);
        await assertHoldsNoMission(folder, target);
        const path = target.relativePath;
        // With an attachment, the user himself replaces a file: a long list need not be read for that.
        if (from.startsWith("attachments:")) return;
        if (officeKindOf(path)) await assertReplacesOwn(folder, path);
        const isText = await findTextForPrompt(folder, path);
        const text = { path, written: "" };
        // For a target that is no text `isText` is falsy, so no refusal can come of it.
        const refusal = isText && (await describeUnseenText(call.knownFiles, folder, text));
        if (refusal) throw new ToolFailure(refusal);
      });
      const { appId, requestId } = call;
      // A file of another app is read through that app's folder first; any other source goes on as
      // the path that the model gave.
      const source = isInReferencedApp(from)
        ? await inFolderOfPath(from, call, readCopySource)
        : from;
      const copy = { from: source, to, appId, requestId };
      const { deployError, path, changes } = await executeCopyTag(copy);
      await call.knownFiles.follow(changes, "the change");
      const warning = deployError
        ? ` Deploying the function failed: ${errorMessage(deployError)}`
        : "";
      // With the folder's name it shows in the preview alone, and not once the app is published.
      const isPhoto = /\.jpe?g$/i.test(path);
      // The slice keeps the slash: `public/img/tea.jpg` becomes `/img/tea.jpg`. Outside of
      // `public/` this is false, and the filter below drops it.
      const address =
        path.startsWith("public/") &&
        `Pages load it from ${path.slice("public".length)}.${isPhoto ? " It does not tell where it was taken." : ""}`;
      // He sees only that a file was copied, and a client gives all of his versions one name.
      const replaced =
        changes.some((change) => change.path === path && change.before) &&
        "It has taken the place of another file of this name. Tell the user, who gets that back by an undo.";
      const oldEncoding = await call.inFolder((folder) => findOldEncoding(folder, path));
      const result = [`Copied ${from} to ${path}.${warning}`, replaced, address, oldEncoding]
        .filter(Boolean)
        .join(" ");
      // Only the target is announced, since the source stays as it was.
      return { paths: [path], result };
    }),
});
