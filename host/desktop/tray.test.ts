/*
 * Runs the tray against a test bus on which a second connection plays the panel. Without a watcher
 * the registration fails and there is no tray. With one, the registration tells the panel the
 * icon's bus name, and all later calls go there. The watcher must be served before the tray opens,
 * because `createTray` registers before it returns.
 */
import sharp from "sharp";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { type BusValue, SessionBus } from "./session-bus.ts";
import { hasBusProgram, startTestBus, type TestBus } from "./test-support/test-bus.ts";
import { createTray } from "./tray.ts";

describe.runIf(hasBusProgram)("tray icon", () => {
  let bus: TestBus;
  beforeAll(async () => (bus = await startTestBus()));
  afterAll(() => bus.stop());

  // A single opaque colour stays the same when scaled, so the first pixel is known.
  const red = { r: 255, g: 0, b: 0 };
  const openTray = async (onClick = () => {}) => {
    const picture = sharp({ create: { width: 8, height: 8, channels: 3, background: red } });
    const icon = await picture.png().toBuffer();
    return createTray(
      { icon, tooltip: "Mobile host", onClick },
      { platform: "linux", env: bus.env },
    );
  };

  test("is null without a panel that shows it", async () => {
    expect(await openTray()).toBeNull();
  });

  test("a panel shows the icon and its menu, and passes the clicks on", async () => {
    const panel = await SessionBus.connect(bus.env);
    const registered: BusValue[] = [];
    await panel.serve("org.kde.StatusNotifierWatcher", ({ member, body = [] }) => {
      if (member === "RegisterStatusNotifierItem") registered.push(body[0]!);
      return ["", []];
    });
    const clicked: string[] = [];
    const tray = await openTray(() => clicked.push("icon"));
    const [destination] = registered as [string];
    const ask = (
      on: "item" | "menu" | "properties",
      member: string,
      signature: string,
      body: BusValue[],
    ) => panel.call({ destination, ...objects[on], member, signature, body });

    await ask("item", "Activate", "ii", [0, 0]);
    const [picture] = await ask("properties", "Get", "ss", [objects.item.interface, "IconPixmap"]);
    // A variant reads back as its signature and a one-element array, hence one more level of
    // brackets than in the value that was sent.
    const [[[width, height, pixels]]] = (picture as [unknown, [[[number, number, Buffer]]]])[1];
    // 24 is the first size that the tray offers. The bytes are alpha, red, green, blue; in the
    // order red, green, blue, alpha they would be 255, 0, 0, 255.
    expect([width, height, ...pixels.subarray(0, 4)]).toEqual([24, 24, 255, 255, 0, 0]);

    const layoutUpdated = vi.fn();
    // Must come before `setMenu`, or the signal would pass unheard.
    await panel.listen({ ...objects.menu, member: "LayoutUpdated" }, layoutUpdated);
    tray!.setMenu([
      { label: "Connected", enabled: false },
      { type: "separator" },
      { label: "Quit", click: () => clicked.push("quit") },
    ]);
    const [, root] = await ask("menu", "GetLayout", "iias", [0, -1, []]);
    // The bus keeps the order of one sender's messages, so the signal came before the layout's
    // reply and needs no waiting.
    expect(layoutUpdated).toHaveBeenCalledOnce();
    const entries = (
      root as [number, unknown, [unknown, [[number, [string, [unknown, [unknown]]][]]]][]]
    )[2];
    const described = entries.map(([, [[id, properties]]]) => [
      id,
      Object.fromEntries(properties.map(([name, [, [value]]]) => [name, value])),
    ]);
    expect(described).toEqual([
      [1, { label: "Connected", enabled: false }],
      [2, { type: "separator" }],
      [3, { label: "Quit", enabled: true }],
    ]);
    // Id 3 is "Quit", the third entry; the separator counts too.
    await ask("menu", "Event", "isvu", [3, "clicked", ["i", 0], 0]);
    expect(clicked).toEqual(["icon", "quit"]);

    tray!.destroy();
    panel.close();
  });
});

/**
 * May stand below the tests, which read it only when they run, after the whole module has been
 * evaluated.
 */
const objects = {
  item: { path: "/StatusNotifierItem", interface: "org.kde.StatusNotifierItem" },
  menu: { path: "/Menu", interface: "com.canonical.dbusmenu" },
  properties: { path: "/StatusNotifierItem", interface: "org.freedesktop.DBus.Properties" },
};
