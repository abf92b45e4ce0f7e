/*
 * Renders the Neon and Supabase connectors against a simulated host. Each test sets the host's
 * answers, acts on the screen and then checks what is visible or which calls reached the host. The
 * store for sign-in flows is covered through the Neon connector: its retry after a conflict, its
 * order of revisions and its acknowledgement.
 */
import { expect, test } from "vitest";
import { type AppDetails, appContracts } from "#bridge/contracts/app.ts";
import {
  connectionFlowContracts as flowContracts,
  connectionFlowEvents,
  initialConnectionFlows,
} from "#bridge/contracts/connection-flow.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { supabaseContracts } from "#bridge/contracts/supabase.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { defaultUserSettings } from "#bridge/shared/settings-record.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { NeonConnector } from "../neon/connector.tsx";
import { SupabaseConnector } from "../supabase/connector.tsx";

/**
 * Shared by the tests, so each one sets the answers it relies on before it renders.
 */
const host = new TestHost();
const provider = "neon";
const invocationRef = { kind: "connection-flow", entityKey: provider, operationId: "a" } as const;
/**
 * The part that the flow states and the expected acknowledgement have in common.
 */
const flow = { provider, invocationRef } as const;

/**
 * Opens the Neon connector for an app without a database. `signInPage` is null when no relay is
 * set up.
 */
async function openConnector(signInPage: string | null) {
  host.answer(settingsContracts.getUserSettings, () => defaultUserSettings(""));
  host.answer(appContracts.getApp, () => ({ id: 1, frameworkType: "vite" }) as AppDetails);
  host.answer(flowContracts.getSignInPages, () => ({ supabase: null, neon: signInPage }));
  host.answer(flowContracts.getStates, () => initialConnectionFlows);
  return (await renderWithToasts(() => <NeonConnector appId={1} />)).screen;
}

test("without a relay the panel names the setting instead of offering a sign-in", async () => {
  const screen = await openConnector(null);
  await expect.element(screen.getByText(/MORVINT_OAUTH_RELAY_URL/)).toBeVisible();
  // No button at all, so there is no sign-in that could lead nowhere.
  await expect.element(screen.getByRole("button")).not.toBeInTheDocument();
});

test("a start with a stale revision is repeated, and a timeout is shown and acknowledged", async () => {
  const screen = await openConnector("https://relay.test/login");
  const connect = screen.getByRole("button", { name: "Connect to Neon" });
  // Waits for the first answers before the host's state is changed below.
  await expect.element(connect).toBeEnabled();
  // The host moves to revision 5 without an event, so the store still has the initial revision
  // when the user clicks.
  const neon = { status: "disconnected", revision: 5 } as const;
  host.answer(flowContracts.getStates, () => ({ ...initialConnectionFlows, neon }));
  // Refuses the first start as a conflict. The retry passes only if the store has loaded the
  // states again and sends 5.
  host.answer(flowContracts.start, ({ expectedRevision }) => {
    if (expectedRevision !== 5) throw new VelkrinStudioError("Changed", ErrorKind.Conflict);
    return { invocationRef, started: true, state: neon };
  });
  host.accept(systemContracts.openExternalUrl, flowContracts.acknowledge);
  await connect.click();
  // One page in the list, although `start` was called twice: the refused attempt must not open the
  // browser.
  await expect
    .poll(() => host.take(systemContracts.openExternalUrl))
    .toEqual([expect.stringMatching(/^https:\/\/relay\.test\/login\?state=\w+/)]);

  const failed = { ...flow, status: "failed", reason: "timeout", revision: 8 } as const;
  host.send(connectionFlowEvents.stateChanged, { provider, state: failed });
  // Sent after revision 8 but older, so the store must ignore it. If it were accepted, the timeout
  // message would give way to a waiting state.
  const late = { ...flow, status: "awaiting-return", revision: 7 } as const;
  host.send(connectionFlowEvents.stateChanged, { provider, state: late });
  await expect.element(screen.getByText(/sign-in timed out/)).toBeVisible();
  // The acknowledgement carries revision 8, that of the failure and not of the late event.
  await expect
    .poll(() => host.take(flowContracts.acknowledge))
    .toEqual([{ ...flow, expectedRevision: 8 }]);
});

test("an app whose Supabase sign-in has expired can be signed in again, and unlinked", async () => {
  // Linked to a project, while the default settings below hold no Supabase token: the state after
  // a sign-in has expired.
  const app = { id: 1, supabaseProjectId: "ref", supabaseProjectName: null } as AppDetails;
  host.answer(settingsContracts.getUserSettings, () => defaultUserSettings(""));
  host.answer(appContracts.getApp, () => app);
  host.answer(flowContracts.getSignInPages, () => ({ supabase: "https://relay.test", neon: null }));
  host.answer(flowContracts.getStates, () => initialConnectionFlows);
  host.answer(supabaseContracts.detectLegacyAppKey, () => ({ hasLegacyKey: false }));
  // The host's own message is expected on the screen, next to the button for a new sign-in.
  host.answer(supabaseContracts.listBranches, () => {
    throw new VelkrinStudioError("Sign in to Supabase again.", ErrorKind.Auth);
  });
  host.accept(supabaseContracts.unsetAppProject);
  const { screen } = await renderWithToasts(() => <SupabaseConnector appId={1} />);
  await expect.element(screen.getByText("Sign in to Supabase again.")).toBeVisible();
  await expect.element(screen.getByRole("button", { name: "Sign in again" })).toBeEnabled();
  await screen.getByRole("button", { name: "Disconnect project" }).click();
  // Unlinking has to work without a valid sign-in, so the call is expected although the branches
  // can't be listed.
  await expect.poll(() => host.take(supabaseContracts.unsetAppProject)).toEqual([{ app: 1 }]);
});

test("the choice of a Supabase project stays while the list is fetched again", async () => {
  const organization = { organizationSlug: "crew" };
  // A stored token makes the connector offer its projects instead of a sign-in.
  host.answer(settingsContracts.getUserSettings, () => ({
    ...defaultUserSettings(""),
    supabase: { accessToken: { value: "token" } },
  }));
  host.answer(appContracts.getApp, () => ({ id: 1 }) as AppDetails);
  host.answer(flowContracts.getSignInPages, () => ({ supabase: "https://relay.test", neon: null }));
  host.answer(flowContracts.getStates, () => initialConnectionFlows);
  host.answer(supabaseContracts.listOrganizations, () => [organization]);
  host.answer(supabaseContracts.listAllProjects, () => [
    { id: "ref", name: "Shop", region: "", ...organization },
  ]);
  const { screen } = await renderWithToasts(() => <SupabaseConnector appId={1} />);
  const projects = screen.getByRole("combobox", { name: "Project" });
  await expect.element(projects).toBeVisible();
  // A promise that never settles holds the next fetch open, so the screen can be checked in the
  // middle of it.
  host.answer(supabaseContracts.listAllProjects, () => new Promise(() => {}));
  const refresh = screen.getByRole("button", { name: "Refresh projects" });
  await refresh.click();
  // Proves that the fetch is running; without this the last check could pass before the refresh
  // had begun.
  await expect.element(refresh).toBeDisabled();
  await expect.element(projects).toBeVisible();
});
