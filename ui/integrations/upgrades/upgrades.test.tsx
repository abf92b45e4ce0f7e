import "#ui/styles/base.css";
import { expect, test } from "vitest";
import { capacitorContracts } from "#bridge/contracts/capacitor.ts";
import { upgradeContracts } from "#bridge/contracts/upgrade.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { AppUpgradesPanel } from "./app-upgrades-panel.tsx";
import { CapacitorPanel } from "./capacitor-panel.tsx";

const host = new TestHost();

test("the Capacitor upgrade can be tried again, and brings the mobile panel", async () => {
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
  host.answer(upgradeContracts.executeAppUpgrade, () => Promise.reject(new Error("No network")));
  const { screen } = await renderWithToasts(() => (
    <>
      <CapacitorPanel appId={1} />
      <AppUpgradesPanel appId={1} />
    </>
  ));
  const click = (name: string) => screen.getByRole("button", { name }).click();
  await click("Upgrade");
  await expect
    .element(screen.getByRole("alert"))
    .toHaveTextContent("Upgrade FailedNo networkManual Upgrade Instructions");

  host.answer(upgradeContracts.executeAppUpgrade, () => void (isCapacitor = true));
  await click("Upgrade");
  await expect.element(screen.getByText("App is up-to-date", { exact: false })).toBeVisible();

  host.answer(capacitorContracts.syncCapacitor, () => Promise.reject(new Error("STDERR: no SDK")));
  await click("Sync & Open iOS Xcode");
  await expect.element(screen.getByRole("dialog").getByText("STDERR: no SDK")).toBeVisible();
  await screen.getByRole("dialog").getByText("Close").click();
  expect(host.take(capacitorContracts.openIos)).toEqual([]);

  host.accept(capacitorContracts.syncCapacitor, capacitorContracts.openAndroid);
  await click("Sync & Open Android Android Studio");
  await expect
    .element(screen.getByText("Synced and opened Android project in Android Studio"))
    .toBeVisible();
});
