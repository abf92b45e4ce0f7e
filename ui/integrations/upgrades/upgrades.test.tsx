/*
 * Drives the Capacitor panel and the app upgrades panel together in a rendered page, with scripted
 * answers in place of the real bridge calls. `host` supplies the contract answers, and `runs` is
 * the connection that the run provider works through and that records the intents sent to it. Both
 * objects are shared by the tests, so a test sets the answers it relies on before it renders.
 */
import "#ui/styles/base.css";
import { expect, test } from "vitest";
import { capacitorContracts } from "#bridge/contracts/capacitor.ts";
import { upgradeContracts } from "#bridge/contracts/upgrade.ts";
import { PackageManagerWarningProvider } from "#ui/shared/app-run/package-manager-warnings.ts";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { AppRunRemoteProvider } from "#ui/shared/app-run/provider.ts";
import { TestRunHost } from "#ui/shared/app-run/test-support/test-run-host.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { AppUpgradesPanel } from "./app-upgrades-panel.tsx";
import { CapacitorPanel } from "./capacitor-panel.tsx";

const host = new TestHost();
const runs = new TestRunHost();

const renderPanels = () =>
  renderWithToasts(() => (
    <RemoteMachineProvider connection={runs}>
      <AppRunRemoteProvider>
        <PackageManagerWarningProvider>
          <CapacitorPanel appId={1} />
          <AppUpgradesPanel appId={1} />
        </PackageManagerWarningProvider>
      </AppRunRemoteProvider>
    </RemoteMachineProvider>
  ));

test("the Capacitor upgrade can be tried again, and brings the mobile panel", async () => {
  // Both answers below read this variable when they are called, so flipping it changes what the
  // two panels learn at their next fetch: the upgrade stops being needed and the app counts as a
  // Capacitor app.
  let isCapacitor = false;
  host.answer(capacitorContracts.isCapacitor, () => isCapacitor);
  host.answer(upgradeContracts.getAppUpgrades, () => [
    {
      id: "capacitor",
      title: "Mobile",
      description: "",
      manualUpgradeUrl: "https://example.com",
      isNeeded: !isCapacitor,
    },
  ]);
  // The first attempt fails. The expected alert text runs title, message and link together,
  // because text content has no separators between elements.
  host.answer(upgradeContracts.executeAppUpgrade, () => Promise.reject(new Error("No network")));
  const { screen } = await renderPanels();
  const click = (name: string) => screen.getByRole("button", { name }).click();
  await click("Upgrade");
  await expect
    .element(screen.getByRole("alert"))
    .toHaveTextContent("Upgrade FailedNo networkManual Upgrade Instructions");

  // A second answer for the same contract takes the place of the rejection. `void` lets the
  // assignment yield undefined as the result of the call.
  host.answer(upgradeContracts.executeAppUpgrade, () => void (isCapacitor = true));
  await click("Upgrade");
  await expect.element(screen.getByText("App is up-to-date", { exact: false })).toBeVisible();

  host.answer(capacitorContracts.syncCapacitor, () => Promise.reject(new Error("STDERR: no SDK")));
  await click("Sync & Open iOS Xcode");
  await expect.element(screen.getByRole("dialog").getByText("STDERR: no SDK")).toBeVisible();
  await screen.getByRole("dialog").getByText("Close").click();
  // Opening must wait for a successful sync, so after the failed one no call to open the iOS
  // project may be recorded.
  expect(host.take(capacitorContracts.openIos)).toEqual([]);

  // Syncing and opening are two calls, and both have to be accepted for the success message to
  // appear.
  host.accept(capacitorContracts.syncCapacitor, capacitorContracts.openAndroid);
  await click("Sync & Open Android Android Studio");
  await expect
    .element(screen.getByText("Synced and opened Android project in Android Studio"))
    .toBeVisible();
});

test("a running app restarts with the files and packages of an upgrade", async () => {
  const upgrade = {
    id: "pnpm-version-migration",
    title: "",
    description: "",
    manualUpgradeUrl: "",
  };
  host.answer(capacitorContracts.isCapacitor, () => false);
  host.answer(upgradeContracts.getAppUpgrades, () => [{ ...upgrade, isNeeded: true }]);
  host.accept(upgradeContracts.executeAppUpgrade);
  const appUrl = "http://localhost:1/";
  // The run is ready before the panels render, so the upgrade meets an app that is already
  // running.
  runs.setRun({ phase: "ready", url: { appUrl, originalUrl: appUrl, mode: "host" } });
  const { screen } = await renderPanels();
  await screen.getByRole("button", { name: "Upgrade" }).click();
  // Polled, since the restart follows the asynchronous upgrade. The exact list also rules out a
  // second intent.
  await expect.poll(() => runs.intents().map(({ type }) => type)).toEqual(["RESTART"]);
});
