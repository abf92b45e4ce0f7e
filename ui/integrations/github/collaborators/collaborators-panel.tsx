/*
 * Shows an app's collaborators and lets the user invite or remove them. The list and both
 * mutations come from useCollaborators; Team holds just the typed name and the removal being
 * confirmed. An invitation goes out from the form at once, while a removal passes through a dialog
 * first. Permissions and avatars may be missing or unusable, so both have a fallback.
 */
import { Trash2, UserPlus } from "lucide-react";
import { useState } from "react";
import { z } from "zod";
import type { GitHubCollaborator } from "#bridge/contracts/github.ts";
import { Avatar } from "#ui/kit/avatar.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Collapsible } from "#ui/kit/collapsible.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useCollaborators } from "./use-collaborators.ts";

export function GitHubCollaboratorsPanel({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  return (
    <Collapsible
      variant="card"
      title={t("integrations.githubCollaborator.title")}
      description={t("integrations.githubCollaborator.description")}
    >
      <Team appId={appId} />
    </Collapsible>
  );
}

function Team({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const { collaborators, isLoading, invite, remove } = useCollaborators(appId);
  const [typed, setTyped] = useState("");
  // login stays set after closing, so the dialog's message keeps its name while isOpen is already
  // false.
  const [removal, setRemoval] = useState({ login: "", isOpen: false });
  const closeDialog = () => setRemoval({ ...removal, isOpen: false });
  // An input of spaces alone counts as empty, which disables the invite button.
  const username = typed.trim();
  // The trash button just opens the dialog; onConfirm does the removal and closes it through
  // onSettled, after a failure as well as a success. Keying the avatar by its URL mounts it anew
  // when the URL changes, which clears an earlier image failure.
  return (
    <div className="flex flex-col gap-2">
      <form
        className="flex gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          // The field is cleared on success only; after a failure the typed name is still there to
          // correct.
          if (username) invite.mutate(username, { onSuccess: () => setTyped("") });
        }}
      >
        <TextField
          className="flex-1"
          aria-label={t("integrations.githubCollaborator.usernamePlaceholder")}
          placeholder={t("integrations.githubCollaborator.usernamePlaceholder")}
          disabled={invite.isPending}
          value={typed}
          onValueChange={setTyped}
        />
        <Button type="submit" busy={invite.isPending} disabled={!username}>
          {!invite.isPending && <UserPlus />}
          {t(`integrations.githubCollaborator.${invite.isPending ? "inviting" : "invite"}`)}
        </Button>
      </form>
      <h3 className="mt-1 text-small font-semibold text-2">
        {t("integrations.githubCollaborator.currentTeam")}
      </h3>
      {isLoading && (
        <Status variant="busy">{t("integrations.githubCollaborator.loadingCollaborators")}</Status>
      )}
      {!isLoading && collaborators.length === 0 && (
        <p className="text-2">{t("integrations.githubCollaborator.noCollaborators")}</p>
      )}
      <ul className="empty:hidden">
        {collaborators.map(({ login, avatar_url, permissions }) => (
          <li key={login} className="flex h-form items-center gap-2">
            <CollaboratorAvatar key={avatar_url} src={avatar_url} login={login} />
            <span className="min-w-0 flex-1 truncate font-medium">{login}</span>
            <span className="text-small text-2">
              {t(`integrations.githubCollaborator.${roleOf(permissions)}`)}
            </span>
            <IconButton
              size="sm"
              label={t("integrations.githubCollaborator.remove", { login })}
              onClick={() => setRemoval({ login, isOpen: true })}
            >
              <Trash2 />
            </IconButton>
          </li>
        ))}
      </ul>
      <ConfirmDialog
        isOpen={removal.isOpen}
        title={t("integrations.githubCollaborator.removeCollaborator")}
        message={t("integrations.githubCollaborator.removeConfirmation", { name: removal.login })}
        confirmText={t("common:remove")}
        confirmDisabled={remove.isPending}
        onConfirm={() => remove.mutate(removal.login, { onSettled: closeDialog })}
        onCancel={closeDialog}
      />
    </div>
  );
}

/**
 * Both flags are optional, and input that doesn't fit, such as undefined or a flag that is a
 * string, becomes an empty object instead of an error.
 */
const permissionsSchema = z.object({ admin: z.boolean(), push: z.boolean() }).partial().catch({});

/**
 * The strongest right wins: admin true gives admin whatever push says, push alone gives editor,
 * and an empty object gives viewer. The result is also the end of a translation key, so each role
 * needs a text.
 */
function roleOf(permissions: GitHubCollaborator["permissions"]) {
  const { admin, push } = permissionsSchema.parse(permissions);
  if (admin) return "admin";
  return push ? "editor" : "viewer";
}

function CollaboratorAvatar({ src, login }: { src: string; login: string }) {
  const [hasFailed, setFailed] = useState(false);
  // Initials stand in when there is no URL or the image has failed to load; octocat gives OC.
  if (!src || hasFailed)
    return <Avatar initials={login.slice(0, 2).toUpperCase()} className="rounded-full" />;
  return (
    <img
      src={src}
      alt={login}
      className="size-chip shrink-0 rounded-full object-cover"
      onError={() => setFailed(true)}
    />
  );
}
