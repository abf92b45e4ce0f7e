/*
 * Lists, invites and removes the collaborators of the repository that an app is linked to. Each
 * handler finds the repository through the app's link, so a missing token or link stops it before
 * GitHub is asked. An invited name is checked here first, while a refusal by GitHub is passed on
 * in its own words where it gives any.
 */
import { githubContracts } from "#bridge/contracts/github.ts";
import { createLoggedContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { urlPath } from "#host/cloud/url-path.ts";
import { refusalOf, requestGitHub, statusOf } from "../account/api.ts";
import { repoApiPath, requireLink } from "../repository/link.ts";

const handle = createLoggedContractHandler("github_handlers");

const collaboratorsPath = (appId: number) => `${repoApiPath(requireLink(appId))}/collaborators`;

export function registerCollaboratorHandlers(): void {
  const { listCollaborators, inviteCollaborator, removeCollaborator } = githubContracts;

  handle(listCollaborators, async (_event, { appId }) => {
    const response = await requestGitHub(`${collaboratorsPath(appId)}?per_page=100`);
    if (!response.ok) throw new Error(`Failed to list collaborators: ${statusOf(response)}`);
    return listCollaborators.output.parse(await response.json());
  });

  handle(inviteCollaborator, async (_event, { appId, username }) => {
    // Comes before the link is looked up, so a malformed name is reported even for an app without
    // one.
    const login = validUsername(username);
    // GitHub's "push" permission lets the collaborator read and write, but not administer the
    // repository.
    const invitation = { method: "PUT", body: { permission: "push" } };
    const response = await requestGitHub(collaboratorsPath(appId) + urlPath`/${login}`, invitation);
    await assertAccepted(response, "Failed to invite collaborator");
  });

  handle(removeCollaborator, async (_event, { appId, username }) => {
    // The name is not held to the rules for invitations; `urlPath` still refuses one such as "..",
    // which would lead out of the collaborators' path.
    const path = collaboratorsPath(appId) + urlPath`/${username}`;
    const response = await requestGitHub(path, { method: "DELETE" });
    await assertAccepted(response, "Failed to remove collaborator");
  });
}

async function assertAccepted(response: Response, failure: string): Promise<void> {
  if (!response.ok)
    throw new Error((await refusalOf(response)) ?? `${failure}: ${statusOf(response)}`);
}

/**
 * The first match wins, so the order matters: "_" also fits the last pattern, but gets the message
 * for single characters. The second one matches from 40 characters on, and its `s` flag makes line
 * breaks count too.
 */
const usernameFaults: [fault: RegExp, message: string][] = [
  [/^$/, "Username cannot be empty."],
  [/^.{40}/s, "GitHub username cannot exceed 39 characters."],
  [
    /^[^a-z\d]$/i,
    "Invalid GitHub username format. Single-character usernames must be alphanumeric.",
  ],
  [
    /[^a-z\d-]|^-|-$/i,
    "Invalid GitHub username format. Usernames can only contain alphanumeric characters and hyphens, and cannot start or end with a hyphen.",
  ],
];

function validUsername(typed: string): string {
  const username = typed.trim();
  // Without a match the empty array leaves `message` undefined, and the name passes.
  const [, message] = usernameFaults.find(([fault]) => fault.test(username)) ?? [];
  if (message) throw new VelkrinStudioError(message, ErrorKind.Validation);
  return username;
}
