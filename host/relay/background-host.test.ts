/*
 * Drives the background host with a fake desktop, from enrolment to logout, and checks the tray,
 * its menu and the login item.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { BackgroundHost } from "./background-host.ts";

test("enrolled means one tray and launch at login; logged out means neither", async () => {
  // The login item is left alone in other build modes.
  vi.stubEnv("NODE_ENV", "production");
  onTestFinished(() => void vi.unstubAllEnvs());
  const tray = { setMenu: vi.fn(), destroy: vi.fn() };
  const desktop = { createTray: vi.fn(async () => tray), setLoginItem: vi.fn(), quit() {} };
  const host = new BackgroundHost(desktop, () => {});

  // Not awaited, so the second sync is queued while the first still creates its tray, and must
  // reuse that tray.
  void host.sync({ enrolled: true, isRelayConnected: false });
  await host.sync({ enrolled: true, isRelayConnected: true });
  expect(desktop.createTray).toHaveBeenCalledOnce();
  expect(tray.setMenu.mock.lastCall?.[0]).toContainEqual({
    label: "Mobile relay connected",
    enabled: false,
  });
  expect(host.isActive()).toBe(true);

  await host.sync({ enrolled: false, isRelayConnected: false });
  expect(tray.destroy).toHaveBeenCalledOnce();
  expect(host.isActive()).toBe(false);
  expect(desktop.setLoginItem.mock.calls).toEqual([
    [{ openAtLogin: true, args: ["--background"] }],
    [{ openAtLogin: false, args: [] }],
  ]);
});
